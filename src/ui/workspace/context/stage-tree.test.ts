/*
 * Tests the path from a work's tree to the rows of a picker: projection, the groups to expand for
 * a document, and flattening. A generated novel, with volumes between section and chapter, covers
 * expansion, counting and memoization. A small book covers labels and sections that are documents
 * themselves.
 */
import { describe, expect, test } from "vitest";
import { projectBookWorkspaceTree } from "@/domain/books/tree";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import { generatedNovel } from "../../../../tests/support/works/novel";
import { smallBook } from "../../../../tests/support/works/small-book";
import { smallNovelManifest } from "../../../../tests/support/works/small-novel-manifest";
import {
  conversationStageExpansionIds,
  openStageRows,
  projectConversationStageTree,
} from "./stage-tree";

/**
 * One shared tree, since the memoization test needs the same node object twice. Of the 40 chapters
 * in 2 volumes, chapter 21 is the first in the second volume.
 */
const novel = projectLongWorkspaceTree(
  smallNovelManifest(),
  generatedNovel({ chapters: 40, volumes: 2 }),
);

/** The visible labels when the tree is expanded down to a document. */
function shownFor(documentId: string | null): readonly string[] {
  const tree = projectConversationStageTree(novel);
  const expanded = new Set(conversationStageExpansionIds(tree, documentId));
  // Two spaces per level let the assertions read a row's depth from its label.
  return openStageRows(tree, expanded).map(({ node, depth }) => "  ".repeat(depth) + node.label);
}

describe("the documents of a work", () => {
  test("open at the path to the present one, and nowhere else", () => {
    const sections = ["世界观", "人物设计", "剧情设计", "正文", "连续性账本"];
    expect(shownFor(null)).toEqual(sections);
    // A document that is no longer in the tree expands nothing, just like null.
    expect(shownFor("file_gone")).toEqual(sections);

    const shown = shownFor("file_chapter_21:body");
    expect(shown.filter((label) => !label.startsWith(" "))).toEqual(sections);
    expect(shown).toHaveLength(5 + 2 + 20); // the volumes, and the chapters of the second
    // Below "正文" come the collapsed first volume, the second volume and then its first chapter,
    // three rows down.
    expect(shown.indexOf("正文") + 3).toBe(shown.findIndex((label) => label.startsWith("    ")));
  });

  test("are counted recursively, and memoized per tree", () => {
    const tree = projectConversationStageTree(novel);
    expect(tree.find(({ label }) => label === "正文")?.documentCount).toBe(40);
    // Compares identity: an equal but rebuilt tree would fail.
    expect(projectConversationStageTree(novel)).toBe(tree);
  });

  test("go by their titles, and a section by its body alone", () => {
    const tree = projectConversationStageTree(projectBookWorkspaceTree(smallBook()));
    // The ids of all top-level nodes are passed as expanded, yet "人物设计" stays at null because it
    // has no children.
    expect(openStageRows(tree, new Set(tree.map(({ id }) => id)))).toMatchObject([
      { node: { label: "人物设计", documentId: "doc_characters" }, depth: 0, expanded: null },
      { node: { label: "剧情", documentCount: 2 }, depth: 0, expanded: true },
      { node: { label: "剧情设计", documentId: "doc_plot" }, depth: 1, expanded: null },
      { node: { label: "导语设计", documentId: "doc_intro" }, depth: 1, expanded: null },
      { node: { label: "正文", documentCount: 2 }, depth: 0, expanded: true },
      { node: { label: "第 1 节", documentId: "doc_body-1" }, depth: 1, expanded: null },
      { node: { label: "第 2 节", documentId: "doc_body-2" }, depth: 1, expanded: null },
    ]);
  });
});
