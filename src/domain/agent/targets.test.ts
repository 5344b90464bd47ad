/*
 * Checks which targets the schema lets through and which lane they get. The refusals cover kinds
 * from the wrong sort of work, missing or surplus fields, and ids with the wrong prefix.
 */
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { agentTargetLane, writingAgentTargetSchema } from "./targets";

// A row's name is also the lane it expects. Lanes serve as keys, so a changed expectation here
// means that keys already kept under the old form are no longer found.
test.each([
  ["short:draft:draft", { workspaceType: "short", kind: "draft", id: "draft" }],
  [
    "script:draft_section:section_7:body",
    { workspaceType: "script", kind: "draft_section", id: "section_7", document: "body" },
  ],
  [
    "short:character_overview:character_design",
    { workspaceType: "short", kind: "character_overview", id: "character_design" },
  ],
  ["long:volume:volume_2", { workspaceType: "long", kind: "volume", id: "volume_2" }],
  [
    "long:character:character_li:current_state:chapter=chapter_12",
    {
      workspaceType: "long",
      kind: "character",
      id: "character_li",
      document: "current_state",
      chapterId: "chapter_12",
    },
  ],
])("%s", (lane, target) => {
  // Parsing first shows that the target is valid, not only that a lane can be joined from its
  // fields.
  expect(agentTargetLane(parse(writingAgentTargetSchema, target))).toBe(lane);
});

// Each target has one fault and is otherwise sound. That matters because the test accepts any
// error, and a second fault would hide a rule that had stopped working.
test.each([
  ["a novel's kind in a short story", { workspaceType: "short", kind: "volume", id: "volume_1" }],
  ["a story's kind in a novel", { workspaceType: "long", kind: "plot_stage", id: "stage_1" }],
  [
    "a section without its document",
    { workspaceType: "short", kind: "draft_section", id: "section_1" },
  ],
  ["a chapter without its document", { workspaceType: "long", kind: "chapter", id: "chapter_1" }],
  [
    "the overview of a novel under a story's id",
    { workspaceType: "long", kind: "character_overview", id: "character_design" },
  ],
  ["a further field", { workspaceType: "long", kind: "arc", id: "arc_1", document: "body" }],
])("refuses %s", (_, target) => {
  expect(() => parse(writingAgentTargetSchema, target)).toThrow();
});

test("says which id was expected, and that only what changes by chapter has one", () => {
  // "volume_1" would do for a volume; it is the kind "arc" that makes it wrong.
  const arc = { workspaceType: "long", kind: "arc", id: "volume_1" };
  expect(() => parse(writingAgentTargetSchema, arc)).toThrow(
    /^id: Expected an id with the arc_ prefix\.$/,
  );
  // The same character with "current_state" and a chapter passes above; "core_profile" is what
  // rules the chapter out.
  const profile = {
    workspaceType: "long",
    kind: "character",
    id: "character_li",
    document: "core_profile",
    chapterId: "chapter_1",
  };
  expect(() => parse(writingAgentTargetSchema, profile)).toThrow(
    /^chapterId: A chapter may only qualify continuity documents\.$/,
  );
});
