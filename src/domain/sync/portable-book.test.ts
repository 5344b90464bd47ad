import { expect, test } from "vitest";
import { issuesOf } from "../../../tests/support/issues";
import { portableBookSchema } from "./portable-book";

const WRITTEN = { createdAt: "2026-01-01T00:00Z", updatedAt: "2026-02-28T23:59:59.5Z" };
const BROKEN_REFERENCES = ["作品包含重复或缺失的结构引用。"];

const document = (id: string, path = `stages/${id.replaceAll(":", "-")}.md`) => ({
  id,
  title: "文",
  path,
  ...WRITTEN,
});
const stage = (id: string) => ({ id, title: "大纲", description: "写清结局。", enabled: true });
const section = (id: string) => ({
  id,
  title: "第一节",
  wordCountRequirement: "",
  body: document(`draft-section:${id}:body`),
  characterState: document(`draft-section:${id}:character-state`),
  ...WRITTEN,
});
const book = {
  schemaVersion: 4,
  revision: 0,
  kind: "quillmere.book",
  id: "book-1",
  title: "雨夜来客",
  ...WRITTEN,
  bookType: "short",
  genre: "悬疑",
  status: "editing",
  linkedMaterialIdsByKind: { character: ["a"], gimmick: ["a"], plot: [], draft: [], other: [] },
  linkedSkillIdsByKind: { general: [], plot: [], style: [], other: [] },
  documents: [document("character_design"), document("outline"), document("hero")],
  characterStructure: { format: "list", items: [{ id: "hero", title: "她", order: 1 }] },
  plotStages: [stage("outline")],
  draft: { id: "draft", title: "正文", sections: [section("s1")], ...WRITTEN },
};

const many = (count: number, prefix: string) =>
  Array.from({ length: count }, (_, at) => `${prefix}${at}`);
const withStages = (count: number) => ({
  ...book,
  documents: [...book.documents, ...many(count, "stage").map((id) => document(id))],
  plotStages: many(count, "stage").map(stage),
});
const withSections = (...sections: readonly unknown[]) => ({
  ...book,
  draft: { ...book.draft, sections },
});

test.each([
  ["a sound book", book],
  ["as many stages as there can be", withStages(32)],
  ["as many sections as there can be", withSections(...many(100, "s").map(section))],
])("%s travels", (_, sound) => {
  expect(issuesOf(portableBookSchema, sound)).toEqual([]);
});

test.each([
  ["no character document", { ...book, documents: book.documents.slice(1) }],
  ["a character without a document", { ...book, documents: book.documents.slice(0, 2) }],
  ["a stage without a document", { ...book, plotStages: [stage("outline"), stage("other")] }],
  ["a stage that stands twice", { ...book, plotStages: [stage("outline"), stage("outline")] }],
  ["no stage switched on", { ...book, plotStages: [{ ...stage("outline"), enabled: false }] }],
  ["a section that stands twice", withSections(section("s1"), section("s1"))],
  [
    "a file that two documents share",
    withSections({
      ...section("s1"),
      body: document("draft-section:s1:body", "stages/outline.md"),
    }),
  ],
])("%s is told as a broken reference", (_, broken) => {
  expect(issuesOf(portableBookSchema, broken)).toEqual(BROKEN_REFERENCES);
});

test.each([
  ["too many stages", withStages(33), "plotStages"],
  ["too many sections", withSections(...many(101, "s").map(section)), "draft.sections"],
  ["a foreign section document", withSections({ ...section("s1"), id: "s2" }), "draft.sections"],
  [
    "a long stage title",
    { ...book, plotStages: [{ ...stage("outline"), title: "长".repeat(121) }] },
    "plotStages.0.title",
  ],
  ["an own genre", { ...book, genre: "武侠" }, "genre"],
  [
    "a library bound twice",
    { ...book, linkedSkillIdsByKind: { ...book.linkedSkillIdsByKind, plot: ["a", "a"] } },
    "linkedSkillIdsByKind.plot",
  ],
  [
    "a path out of the book",
    { ...book, documents: [document("character_design", "../a.md")] },
    "documents.0.path",
  ],
  ["a day that never was", { ...book, createdAt: "2026-02-30T00:00:00Z" }, "createdAt"],
  ["a member that nobody knows", { ...book, mood: "" }, "mood"],
])("%s is refused", (_, broken, place) => {
  expect(issuesOf(portableBookSchema, broken)[0]).toMatch(place);
});
