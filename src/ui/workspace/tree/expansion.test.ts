/*
 * Checks which keys must be open for a document's row to show, and how sets of open keys are
 * extended and toggled. The expected keys are written out in encoded form, so a change to the key
 * format fails here too.
 */
import { expect, test } from "vitest";
import { LONG_BOOK_LINE_FILE_ID } from "@/domain/novels/files/long-files";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../../tests/support/works/small-novel-manifest";
import { getDocumentExpansionKeys, withKeys, withToggledKey } from "./expansion";

const WORK = "project:longbook_small";
/**
 * Colons inside a node id are encoded as %3A: "plot" stands for the node id
 * longbook_small:group:plot.
 */
const group = (key: string) => `node:longbook_small:longbook_small%3Agroup%3A${key}`;

test.each([
  ["a chapter's text", "file_chapter_6:body", ["draft", "draft-volume%3Avolume_2"]],
  ["a chapter's card", "file_chapter_1:card", ["plot", "cards", "card-volume%3Avolume_1"]],
  ["a document of a section", LONG_BOOK_LINE_FILE_ID, ["plot"]],
  ["one that the work does not have", "file_other", []],
])("%s shows once the groups above it are open", (_, documentId, groups) => {
  const { children } = projectLongWorkspaceTree(smallNovelManifest(), smallNovel());
  expect(getDocumentExpansionKeys("longbook_small", children, documentId)).toEqual([
    WORK,
    ...groups.map(group),
  ]);
});

test("opening another document leaves open what the author has opened", () => {
  const opened = withToggledKey(new Set([WORK]), group("characters"));
  expect([...withKeys(opened, [WORK, group("draft")])]).toEqual([
    WORK,
    group("characters"),
    group("draft"),
  ]);
  // The check is for identity: with nothing new to add, the very same set must come back.
  expect(withKeys(opened, [WORK])).toBe(opened);
  // The set still holds both keys, since withKeys did not change it, so toggling the work leaves
  // the group.
  expect([...withToggledKey(opened, WORK)]).toEqual([group("characters")]);
});
