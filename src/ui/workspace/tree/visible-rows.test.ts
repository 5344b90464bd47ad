/*
 * Checks how the tree is flattened into rows, how the rows of a range are found, and how an order
 * that is still being saved shows. The tests share one tree, made from a small novel, and vary the
 * expanded keys, the range or the unsaved order. Rows are compared whole, by label, or by the
 * document ids of those that can be reordered.
 */
import { expect, test } from "vitest";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../../tests/support/works/small-novel-manifest";
import { getDocumentExpansionKeys } from "./expansion";
import { toWorkspaceTreeProjects } from "./projects";
import { heightOf, rowsBetween, type TreeRow, visibleRows } from "./visible-rows";

const works = toWorkspaceTreeProjects(
  [projectLongWorkspaceTree(smallNovelManifest(), smallNovel())],
  [],
);
const atChapter = (...documentIds: readonly string[]) => {
  const nodes = works[0]?.nodes ?? [];
  return new Set(
    documentIds.flatMap((id) => getDocumentExpansionKeys("longbook_small", nodes, id)),
  );
};
const labels = (rows: readonly TreeRow[]) =>
  rows.map(({ node, project }) => node?.label ?? project.title);
/**
 * Rows without an `order` are dropped, so an expected list also proves which rows can't be
 * reordered.
 */
const places = (rows: readonly TreeRow[]) =>
  rows.flatMap(({ node, order }) => (order ? [node?.document?.documentId] : []));

test("only expanded nodes have child rows, one below the other", () => {
  expect(labels(visibleRows(works, new Set()))).toEqual(["守塔人"]);
  const rows = visibleRows(works, atChapter("file_chapter_6:body"));
  expect(labels(rows).slice(0, 5)).toEqual(["守塔人", "世界观", "人物设计", "剧情设计", "正文"]);
  // The height of the rows before a row must be its top: 0 for the work, 48 for the row below it.
  expect(rows.every((row, i) => row.top === heightOf(rows.slice(0, i)))).toBe(true);
  expect(places(rows)).toEqual(["file_chapter_6:body", "file_chapter_7:body"]);
});

test("the rows of a range are those that overlap it", () => {
  const rows = visibleRows(works, atChapter("file_chapter_1:body"));
  const [first, second, third] = rows;
  if (!first || !second || !third) throw new Error("The work is closed.");
  // Touching is not overlapping: the first row ends at 48, where the range starts, and the third
  // starts where the range ends.
  expect(rowsBetween(rows, { top: second.top, bottom: third.top })).toEqual([second]);
  expect(rowsBetween(rows, { top: second.top - 1, bottom: third.top + 1 })).toEqual([
    first,
    second,
    third,
  ]);
  expect(rowsBetween(rows, { top: -500, bottom: 1e6 })).toEqual(rows);
  expect(rowsBetween(rows, { top: 1e6, bottom: 2e6 })).toEqual([]);
});

test("an order that is being saved shows in its own group of its own work alone", () => {
  const expanded = atChapter("file_chapter_6:body", "file_chapter_6:card");
  const whileSaving = (projectId: string) =>
    visibleRows(works, expanded, {
      projectId,
      expectedDocumentIds: ["file_chapter_6:body", "file_chapter_7:body"],
      documentIds: ["file_chapter_7:body", "file_chapter_6:body"],
    });
  expect(whileSaving("longbook_copy")).toEqual(visibleRows(works, expanded));
  const rows = whileSaving("longbook_small");
  // The card group starts with another document than the expected order does, so it stays as it
  // is; the body group is swapped.
  expect(places(rows)).toEqual([
    "file_chapter_6:card",
    "file_chapter_7:card",
    "file_chapter_7:body",
    "file_chapter_6:body",
  ]);
});
