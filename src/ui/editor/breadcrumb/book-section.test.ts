/*
 * Checks the lookup from an open document to its draft section in the projected tree of a small
 * book: either text of section 2 leads to that section, while the plot document leads to none.
 */
import { expect, test } from "vitest";
import { projectBookWorkspaceTree } from "@/domain/books/tree";
import { smallBook } from "../../../../tests/support/works/small-book";
import { editorBookSection, sectionDocuments } from "./book-section";

test.each([
  ["doc_body-2", "第 2 节"],
  ["doc_state-2", "第 2 节"],
  ["doc_plot", undefined],
])("the document %s belongs to the section %s", (documentId, label) => {
  const tree = projectBookWorkspaceTree(smallBook());
  const { projectId } = tree;
  // The lookup turns away "long" before it searches; the empty path and title play no part in it.
  const open = {
    projectId,
    workspaceType: "short",
    documentId,
    documentPath: "",
    title: "",
  } as const;
  const section = editorBookSection([tree], open);
  expect(section?.label).toBe(label);
  expect(section ? sectionDocuments(section).map((document) => document.label) : []).toEqual(
    label ? ["正文", "人物状态"] : [],
  );
});
