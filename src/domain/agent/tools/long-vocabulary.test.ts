/*
 * Pins which ids, metadata and commits the schemas for a novel's tools take or refuse. The tables
 * on metadata and commits go through one helper, which turns a parse into a single string for
 * comparison.
 */
import { expect, test } from "vitest";
import { type Schema, safeParse } from "@/domain/core/schema";
import {
  longCommitInputSchema,
  longCreateMetaSchema,
  longEditMetaSchema,
  longToolIdSchema,
} from "./long-vocabulary";

const firstIssue = (schema: Schema<unknown>, value: unknown) => {
  // Gives "taken" on success, else the first line of the error. Expectations ending in a colon and
  // a space therefore pin the refused field, not the wording.
  const result = safeParse(schema, value);
  return result.success ? "taken" : result.error.message.split("\n")[0];
};

// "ab" is too short; the next two have an underscore at an end, which the pattern allows only
// inside.
test.each([
  ["ab", false],
  ["arc_", false],
  ["_arc", false],
  ["Arc.1:b-2", true],
])("the id %s: %s", (id, taken) => {
  expect(safeParse(longToolIdSchema, id).success).toBe(taken);
});

test.each([
  [{}, "taken"],
  [{ type_id: "protagonist" }, "taken"],
  [{ type_id: "chartype_Rival.1" }, "taken"],
  [{ type_id: "rival" }, "type_id: "],
  [{ arc_id: "volume_1" }, "arc_id: Expected an id with the arc_ prefix."],
  [{ aliases: ["阿舟", "阿舟"] }, "aliases: "],
  [{ planned_scope: "字".repeat(1001) }, "planned_scope: "], // the index keeps 1,000
])("what is said of a new object: %j", (meta, issue) => {
  expect(firstIssue(longCreateMetaSchema, meta)).toContain(issue);
});

test.each([
  [{}, "meta 不能为空。"],
  [{ volume_id: null }, "taken"],
  [{ chapter_order: ["chapter_2", "chapter_1"] }, "taken"],
  [{ chapter_order: ["chapter_1", "chapter_1"] }, "chapter_order: "],
])("what is changed of an object: %j", (meta, issue) => {
  expect(firstIssue(longEditMetaSchema, meta)).toContain(issue);
});

test.each([
  [{}, "taken"],
  [{ chapter_card_ids: ["chapter_1", "chapter_2"] }, "taken"],
  [
    { chapter_card_id: "chapter_1", chapter_card_ids: ["chapter_1"] },
    "chapter_card_id 与 chapter_card_ids 只能选择一种传入。",
  ],
  [{ foreshadowing_touchpoint_decisions: undefined }, "foreshadowing_touchpoint_decisions: "],
])("the chapters of a commit: %j", (fields, issue) => {
  // The case's fields are spread last, so an explicit undefined replaces the empty list and is
  // refused.
  const commit = { summary: "第一章", foreshadowing_touchpoint_decisions: [], ...fields };
  expect(firstIssue(longCommitInputSchema, commit)).toContain(issue);
});
