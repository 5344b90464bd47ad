/*
 * Checks the rules that tie the fields of a resource descriptor together, the scope test by kind,
 * and the agreement between a result's completeness and its contents. The cases start from one
 * valid skill entry or a result filled with it, and change only what the rule under test looks at.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import { descriptorIsInScope } from "@/domain/standalone/catalog";
import {
  agentResourceDescriptorResultSchema,
  agentResourceDescriptorSchema,
  agentResourceDirectoryResultSchema,
} from "./resource-descriptors";

const entry = {
  domain: "skill",
  runtimeId: "skill:lib:dialogue",
  libraryId: "lib",
  entryId: "dialogue",
  libraryTitle: "写作技法",
  title: "对白",
  kind: "plot",
  description: "",
  available: true,
  unavailableReason: null,
};

// Each case breaks one rule. The material case changes the runtime id along with the domain, since
// otherwise the id would mismatch as well.
test.each([
  ["runtimeId: Runtime id mismatch.", { entryId: "other" }],
  ["unavailableReason: Availability and unavailable reason disagree.", { available: false }],
  ["kind: Skill kind mismatch.", { kind: "character" }],
  [
    "kind: Material kind mismatch.",
    { domain: "material", runtimeId: "material:lib:dialogue", kind: "style" },
  ],
])("an entry is refused: %s", (issue, fields) => {
  expect(() => parse(agentResourceDescriptorSchema, { ...entry, ...fields })).toThrow(issue);
});

test("an entry is in scope by the kinds of its own domain", () => {
  const descriptor = parse(agentResourceDescriptorSchema, entry);
  // The second list holds material kinds, the third skill kinds. A "plot" among the material kinds
  // doesn't let a skill of kind "plot" in.
  expect(descriptorIsInScope(descriptor, [], ["plot"])).toBe(true);
  expect(descriptorIsInScope(descriptor, ["plot"], ["general"])).toBe(false);
});

test("a complete result leaves nothing out, and one for an agent has 64 entries at most", () => {
  // 65 is one above the agent's limit. Repeating one entry is enough, as the schema doesn't ask
  // for distinct items.
  const result = {
    items: Array.from({ length: 65 }, () => entry),
    complete: true,
    omittedCount: 0,
    diagnostics: [],
  };
  expect(safeParse(agentResourceDirectoryResultSchema, result).success).toBe(true);
  expect(safeParse(agentResourceDescriptorResultSchema, result).success).toBe(false);
  const diagnostic = {
    code: "entry-not-found",
    domain: "skill",
    libraryId: null,
    entryId: null,
    message: "找不到条目",
  };
  // `complete` stays true in both cases, so either an omission or a diagnostic alone must
  // contradict it.
  for (const partial of [{ omittedCount: 1 }, { diagnostics: [diagnostic] }]) {
    expect(() => parse(agentResourceDirectoryResultSchema, { ...result, ...partial })).toThrow(
      "complete: Partial results cannot be complete.",
    );
  }
});
