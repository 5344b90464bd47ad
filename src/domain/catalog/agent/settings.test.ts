/*
 * Checks the settings schema against the default settings and against variants that each break a
 * rule. The two default profiles serve as building blocks, and `withMethods` swaps the skill list
 * of the first one. The refusals are recognised by a part of the error message, which holds the
 * path or the text of the issue.
 */
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { required } from "../../../../tests/support/required";
import { DEFAULT_LIBRARY_AGENT_SETTINGS } from "./defaults";
import { LibraryAgentSettingsSchema } from "./settings";

const material = required(DEFAULT_LIBRARY_AGENT_SETTINGS.agents[0]);
const skill = required(DEFAULT_LIBRARY_AGENT_SETTINGS.agents[1]);
const method = { id: "a", name: "甲", description: "", content: "步骤" };

/**
 * Called with no arguments it gives an empty skill list, which breaks the minimum of one.
 */
function withMethods(...skills: object[]) {
  return [{ ...material, readAccess: { skills } }, skill];
}

test("the defaults pass unchanged, in either order", () => {
  for (const agents of [
    [material, skill],
    [skill, material],
  ]) {
    expect(parse(LibraryAgentSettingsSchema, { agents })).toEqual({ agents });
  }
});

// Two material profiles have the right count, so the first row gets both a duplicate and a missing
// issue. The id " a " clashes with "a" because ids are trimmed before they are compared.
test.each([
  [
    [material, material],
    "agents.1.domain: Duplicate library agent profile: material\nagents: Missing library agent profile: skill",
  ],
  [
    [{ ...material, systemPrompt: " \n" }, skill],
    "System prompt must contain non-whitespace text.",
  ],
  [withMethods(), "agents.0.readAccess.skills"],
  [withMethods({ ...method, id: "A" }), "skills.0.id"],
  [withMethods({ ...method, content: " " }), "Skill content must contain non-whitespace text."],
  [
    withMethods(method, { ...method, id: " a ", name: "乙" }),
    "Duplicate library agent skill id: a",
  ],
  [withMethods(method, { ...method, id: "b" }), "Duplicate library agent skill name: 甲"],
])("refuses settings that break a rule (%#)", (agents, message) => {
  expect(() => parse(LibraryAgentSettingsSchema, { agents })).toThrow(message);
});
