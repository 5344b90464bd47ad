/*
 * Tests what a conversation shows about its open work, and which document opens when the author
 * goes to another work. Small builders describe each tree by labels and titles alone, and `work`
 * fills in the ids and types that real nodes carry. The four works made with them differ in depth,
 * in read-only documents and in having documents at all, so that each rule has a tree that brings
 * it out.
 */
import { describe, expect, test } from "vitest";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import {
  conversationWorkspaceContext,
  preferredBookSelection,
} from "./conversation-workspace-context";

type Node = Pick<WorkspaceTreeNode, "nodeType" | "label" | "readOnly" | "document"> & {
  readonly children: readonly Node[];
};

/**
 * `placed` goes down the tree and gives each node an id such as `rain:大纲`. It also overwrites the
 * project and type inside a document, and leaves `document` out of nodes that have none.
 */
function work(projectId: string, workspaceType: "short" | "long", children: readonly Node[]) {
  const placed = (node: Node): WorkspaceTreeNode => ({
    ...node,
    id: `${projectId}:${node.label}`,
    projectId,
    workspaceType,
    ...(node.document && { document: { ...node.document, projectId, workspaceType } }),
    children: node.children.map(placed),
  });
  return placed({ nodeType: "project", label: `《${projectId}》`, children });
}
const group = (label: string, ...children: Node[]): Node => ({
  nodeType: "group",
  label,
  children,
});
/**
 * The empty project id and "short" are placeholders that `work` replaces. The document id comes
 * from the title alone, so 大纲 has the id `doc_大纲` in both RAIN and HILLS, and the project id has
 * to tell them apart.
 */
const document = (title: string, readOnly = false): Node => ({
  nodeType: "document",
  label: title,
  readOnly,
  document: {
    projectId: "",
    workspaceType: "short",
    documentId: `doc_${title}`,
    documentPath: `${title}.md`,
    title,
  },
  children: [],
});

const RAIN = work("rain", "short", [
  document("人物"),
  group("剧情", document("大纲"), group("支线", document("尾声"))),
]);
/**
 * The read-only document comes first, so that the first writable one (序章) and the first of all
 * (账本) differ.
 */
const HILLS = work("hills", "long", [document("账本", true), document("序章"), document("大纲")]);
const ARCHIVE = work("archive", "long", [document("旧稿", true)]);
const EMPTY = work("empty", "short", [group("正文")]);
const TREES = [RAIN, HILLS, ARCHIVE, EMPTY];

/**
 * Does not look the title up in the tree, so a selection can name a document that the work lacks,
 * as 账本 in RAIN.
 */
const openIn = (tree: WorkspaceTreeNode, title: string) => ({
  projectId: tree.projectId,
  workspaceType: tree.workspaceType,
  documentId: `doc_${title}`,
  documentPath: `${title}.md`,
  title,
});

describe("what a conversation is about", () => {
  test("is the open work and document, with every document of the work as an option", () => {
    const context = conversationWorkspaceContext(TREES, openIn(RAIN, "大纲"));
    expect(context).toMatchObject({ bookTitle: "《rain》", stageLabel: "大纲" });
    // The path leaves out the work and the document itself, so 尾声 has just its two groups.
    expect(context.stageOptions.map(({ label, detail }) => [label, detail])).toEqual([
      ["人物", "书籍根目录"],
      ["大纲", "剧情"],
      ["尾声", "剧情 · 支线"],
    ]);
    expect(context.stageTree.map(({ label }) => label)).toEqual(["人物", "剧情"]);
    // EMPTY is missing because it has no document to open.
    expect(context.bookOptions.map(({ label, detail }) => [label, detail])).toEqual([
      ["《rain》", "短篇"],
      ["《hills》", "长篇"],
      ["《archive》", "长篇"],
    ]);
  });

  test("has fallback labels while nothing is open, or the open work is gone", () => {
    expect(conversationWorkspaceContext(TREES, null)).toEqual({
      bookTitle: "当前作品",
      bookOptions: [],
      stageLabel: "写作协作",
      stageOptions: [],
      stageTree: [],
    });
    // The open work is not among the trees, so its title comes from the third argument and the
    // stage from the selection itself.
    const gone = conversationWorkspaceContext([HILLS], openIn(RAIN, "大纲"), "雨夜");
    expect(gone).toMatchObject({ bookTitle: "雨夜", stageLabel: "大纲", stageTree: [] });
    expect(gone.bookOptions).toHaveLength(1);
  });
});

// Each row falls through one step further than the row before. In the third, HILLS does have 账本,
// but it is read-only, so the first writable document opens instead.
test.each([
  ["the open document stays", RAIN, openIn(RAIN, "尾声"), "尾声"],
  ["another work opens at the same title", HILLS, openIn(RAIN, "大纲"), "大纲"],
  ["or else where the author can write", HILLS, openIn(RAIN, "账本"), "序章"],
  ["or at its first text", ARCHIVE, null, "旧稿"],
  ["and one without texts opens nothing", EMPTY, null, undefined],
])("going to a work: %s", (_, tree, open, title) => {
  expect(preferredBookSelection(tree, open)?.title).toBe(title);
});
