/*
 * Checks the binding record of a work and the two functions that read its library ids. The cases
 * vary one valid empty record, so a refusal can be put down to the changed field alone.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import {
  agentResourceBindingsSchema,
  createEmptyAgentResourceBindings,
  duplicateAgentResourceLibraryIds,
  resourceLibraryBindingsFromState,
} from "./resource-bindings";

const NOW = "2026-12-17T16:00:31.123Z";
const empty = createEmptyAgentResourceBindings("script_1", "script", NOW);

test("a work's bindings are its own, by known kinds, a thousand each at most", () => {
  expect(parse(agentResourceBindingsSchema, empty)).toEqual(empty);
  // The id "script_1" stays and only the type changes, so the rule across both fields is what
  // throws, already while the record is created.
  expect(() => createEmptyAgentResourceBindings("script_1", "short", NOW)).toThrow(
    "projectId: Resource binding project id must match its workspace type.",
  );
  const withSkills = (linkedSkillIdsByKind: object) =>
    safeParse(agentResourceBindingsSchema, { ...empty, linkedSkillIdsByKind }).success;
  const skills = empty.linkedSkillIdsByKind;
  expect(withSkills({ ...skills, gimmick: [] })).toBe(false);
  // The limit counts list items, not distinct ids: a thousand copies of "lib" still pass the
  // schema.
  expect(withSkills({ ...skills, plot: Array.from({ length: 1000 }, () => "lib") })).toBe(true);
  expect(withSkills({ ...skills, plot: Array.from({ length: 1001 }, () => "lib") })).toBe(false);
  expect(withSkills({ ...skills, plot: ["../lib"] })).toBe(false);
  // 511 letters and "_1" make 513 characters, one more than an id may have.
  expect(withSkills({ ...skills, plot: [`${"a".repeat(511)}_1`] })).toBe(false);
});

test("bound libraries are listed by kind, materials first", () => {
  const bindings = {
    ...empty,
    linkedMaterialIdsByKind: { ...empty.linkedMaterialIdsByKind, other: ["c"], plot: ["b", "a"] },
    linkedSkillIdsByKind: { ...empty.linkedSkillIdsByKind, general: ["s"] },
  };
  // Kinds follow their fixed lists, but ids within a kind keep the given order, so "b" stays
  // before "a".
  expect(resourceLibraryBindingsFromState(bindings)).toEqual([
    { domain: "material", kind: "plot", libraryId: "b" },
    { domain: "material", kind: "plot", libraryId: "a" },
    { domain: "material", kind: "other", libraryId: "c" },
    { domain: "skill", kind: "general", libraryId: "s" },
  ]);
});

test("a library bound twice is named once", () => {
  const ids = { character: ["a"], plot: ["a", "b"], other: ["b", "a"] };
  expect(duplicateAgentResourceLibraryIds(ids)).toEqual(["a", "b"]);
});
