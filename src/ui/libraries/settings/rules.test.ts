/*
 * Checks the rules that merge one agent's profile into the settings of all library agents. Bad
 * drafts must come back as a warning in place of settings, and restoring one agent must leave the
 * others alone.
 */
import { expect, test } from "vitest";
import { DEFAULT_LIBRARY_AGENT_SETTINGS as DEFAULTS } from "@/domain/catalog/agent/defaults";
import { required } from "../../../../tests/support/required";
import { profileOf, settingsWithDefaults, settingsWithDraft } from "./rules";

const PROFILE = required(profileOf(DEFAULTS, "skill"));

// Each row breaks one rule. The fourth expects names to be compared without outer spaces, so " 查重
// " repeats 查重; the last has 501 characters, one more than the description field accepts.
test.each([
  [" ", [{}], "技能库管理智能体的系统提示词不能为空"],
  ["提示", [{ name: " ", content: "" }], "每条技能的名称不能为空"],
  ["提示", [{ content: "\n" }], "技能「查重」的正文不能为空"],
  ["提示", [{}, { name: " 查重 " }], "技能名称「查重」重复"],
  ["提示", [{ description: "长".repeat(501) }], "请检查提示词和技能内容的长度"],
])("draft %# is refused", (systemPrompt, changes, warning) => {
  const skill = { name: "查重", description: "", content: "正文" };
  // The change is spread last, so it overrides the valid skill, and {} leaves that skill as it is.
  const skills = changes.map((change, index) => ({ ...skill, id: `s${index}`, ...change }));
  const draft = { ...PROFILE, systemPrompt, readAccess: { skills } };
  expect(settingsWithDraft(DEFAULTS, draft)).toEqual({ warning: expect.stringContaining(warning) });
});

test("restoring one agent's defaults keeps the other's prompt", () => {
  // Alters each agent's prompt, so the one that was restored can be told from the one that was
  // kept.
  const agents = DEFAULTS.agents.map((agent) => ({ ...agent, systemPrompt: "我的" }));
  const restored = settingsWithDefaults({ agents }, "skill");
  expect(profileOf(restored, "skill")).toEqual(PROFILE);
  expect(profileOf(restored, "material")?.systemPrompt).toBe("我的");
  expect(settingsWithDefaults(null, "skill")).toEqual(DEFAULTS);
});
