/*
 * Checks the pure index rules behind reordering, without React or a drag. One table runs
 * `reorderRequest` over small groups of chapters and expects a new order, a refusal or null; the
 * other runs `dropIndex` on distances counted in rows. Each case builds its own data, so the cases
 * share no state and can run in any order.
 */
import { describe, expect, test } from "vitest";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { dropIndex, reorderRequest } from "./rules";

/** One chapter for each letter; a capital one is recorded in the ledger. */
function chapters(letters: string): readonly WorkspaceTreeNode[] {
  // Spreading `false` adds nothing, so a lower-case letter gets no `orderLocked` key. Node id
  // `node-a` and document id `a` differ on purpose here: a request filled with node ids would fail
  // the comparisons below.
  return [...letters].map((letter) => ({
    id: `node-${letter}`,
    nodeType: "document",
    label: letter,
    projectId: "novel",
    workspaceType: "long",
    document: {
      projectId: "novel",
      workspaceType: "long",
      documentId: letter,
      documentPath: `${letter}.md`,
      title: letter,
    },
    ...(letter !== letter.toLowerCase() && { orderLocked: true }),
    children: [],
  }));
}

describe("a move among chapters", () => {
  // `to` is the index after the row has been taken out: moving `a` of "abc" to 2 puts it last. In
  // "Abc", `c` may go to 1, behind the recorded `A`, but not to 0, in front of it. The null cases
  // are the row's own index, -1 and the group's length.
  test.each([
    ["abc", 1, 2, "acb"],
    ["abc", 2, 0, "cab"],
    ["Abc", 2, 1, "Acb"],
    ["Abc", 2, 0, "passes-recorded"],
    ["aBc", 0, 2, "passes-recorded"],
    ["Abc", 0, 1, "passes-recorded"],
    ["abc", 1, 1, null],
    ["abc", 0, -1, null],
    ["abc", 2, 3, null],
  ])("of %s from %i to %i gives %s", (letters, from, to, expected) => {
    const request = reorderRequest(chapters(letters), from, to);
    const isRequest = request !== null && request !== "passes-recorded";
    expect(isRequest ? request.documentIds.join("") : request).toBe(expected);
    // The request must also carry the order it started from, unchanged by the move.
    if (isRequest) expect(request.expectedDocumentIds.join("")).toBe(letters);
  });

  // The chapter without a document is not the one being moved. Two document ids for three siblings
  // are already too few to describe the whole order.
  test("is none when one of them has no document", () => {
    const [first, ...others] = chapters("abc");
    if (!first) throw new Error("There are no chapters.");
    const { document: _, ...withoutDocument } = first;
    expect(reorderRequest([withoutDocument, ...others], 1, 2)).toBeNull();
  });
});

// The first row of travel passes nothing: 1 gives ceil(1) - 1 = 0, while 1.1 gives 2 - 1 = 1 and
// lands at 3. Far drags are clamped to the group: 9 gives 2 + 8 = 10, cut to 4, and -9 gives -6,
// raised to 0.
test.each([
  [0, 2],
  [1, 2],
  [1.1, 3],
  [-1, 2],
  [-1.1, 1],
  [9, 4],
  [-9, 0],
])("a row dragged %d rows down from index 2 of 5 lands at %i", (rowsDown, index) => {
  expect(dropIndex(2, rowsDown, 5)).toBe(index);
});
