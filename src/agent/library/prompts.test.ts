import { expect, test } from "vitest";
import { MATERIAL_METADATA_AUTHORING_GUIDANCE } from "@/domain/catalog/material-markdown";
import {
  libraryRunSpec,
  librarySnapshot,
  snapshotEntry,
} from "../../../tests/support/agent/library-agent";
import { librarySystemPrompt, libraryUserPrompt } from "./prompts";
import { buildLibraryAgentTools } from "./tools/tool-set";

const SKILLS = { domain: "skill", kind: "style", entries: [] };

function systemPrompt(changes: Record<string, unknown>): string {
  const { profile, workspace } = libraryRunSpec({ workspace: librarySnapshot(changes) });
  return librarySystemPrompt(profile, workspace, "auto-approve");
}

test("the system prompt tells only what holds for this library", () => {
  expect(systemPrompt({})).toContain(MATERIAL_METADATA_AUTHORING_GUIDANCE);
  expect(systemPrompt({})).toContain("【写入审批方式：自动保存】");
  expect(systemPrompt(SKILLS)).not.toContain(MATERIAL_METADATA_AUTHORING_GUIDANCE);
  expect(systemPrompt({ readOnly: true })).not.toContain("【写入审批方式：");
});

test.each([{}, SKILLS])("the default texts name exactly the tools that exist (%#)", (changes) => {
  const spec = libraryRunSpec({ workspace: librarySnapshot(changes) });
  const named = JSON.stringify(spec.profile).match(/\b(list|read|search|load|create|edit)_\w+/g);
  expect(new Set(named)).toEqual(new Set(buildLibraryAgentTools(spec).map(({ name }) => name)));
});

test("the user message has the library's index without its texts, and ends with the request", () => {
  const cut = snapshotEntry("a", "甲", "秘密", { truncated: true, originalLength: 9 });
  const workspace = librarySnapshot({
    overview: "",
    entries: [cut],
    activeEntryId: "a",
    omittedEntryCount: 2,
  });
  const message = libraryUserPrompt({ ...libraryRunSpec({ workspace }), prompt: "整理" });
  expect(message).toContain(`资料库状态: 可写；项目版本 3
当前条目: a
库介绍:
未填写
条目索引（正文请通过工具读取）:
- 甲 (a) [pacing] [正文快照已截断]
- 另有 2 个条目未进入本轮快照
可按需加载的技能：
- 初始化库介绍：`);
  expect(message).toMatch(/唯一短名。\n\n【用户当前请求】\n整理$/);
});
