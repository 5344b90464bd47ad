/*
 * Builds the drawer tree from a small book with one section altered, then checks order, labels and
 * the documents behind the nodes.
 */
import { expect, test } from "vitest";
import { smallBook } from "../../../tests/support/works/small-book";
import { projectBookWorkspaceTree } from "./tree";

test("the drawer shows stages and sections in the author's order, and by the author's titles", () => {
  const book = smallBook();
  const [first, second] = book.draft.sections;
  if (!first || !second) throw new Error("The small book has two sections.");
  // The first section stays first in the array but gets order 9, so it can come last only if the
  // tree sorts by `order`.
  const sections = [{ ...first, order: 9, title: "尾声" }, second];

  const [characters, plot, draft] = projectBookWorkspaceTree({
    ...book,
    draft: { ...book.draft, sections },
  }).children;

  expect(characters).toMatchObject({ label: "人物", document: { title: "人物设计" } });
  expect(plot?.id).toBe("book_small:group:plot");
  expect(plot?.children.map(({ label }) => label)).toEqual(["剧情设计", "导语设计"]);
  expect(draft).toMatchObject({ id: "book_small:group:draft", reorderableChildren: true });
  expect(draft?.children.map(({ label }) => label)).toEqual(["第 2 节", "尾声"]);
  // The label follows the section's new title, while the document keeps the title of its own
  // reference.
  expect(draft?.children[1]).toMatchObject({
    id: "book_small:document:doc_body-1",
    document: { documentId: "doc_body-1", title: "第 1 节" },
    characterStateDocument: { documentId: "doc_state-1", documentPath: "stages/state-1.md" },
  });
});
