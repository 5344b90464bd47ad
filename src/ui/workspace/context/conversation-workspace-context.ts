import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { workspaceTypeLabels } from "@/ui/workspace/projects/type-labels";
import { projectConversationStageTree, type StageNode } from "./stage-tree";

/** A document of the open work that the author can go to. */
export interface StageOption {
  readonly documentId: string;
  readonly label: string;
  /** The document's path in the work's tree. */
  readonly detail: string;
  readonly readOnly: boolean;
  readonly selection: WorkspaceDocumentSelection;
}

/** A work that the author can go to, with the document that it opens. */
export interface BookOption {
  readonly projectId: string;
  readonly label: string;
  readonly detail: string;
  readonly selection: WorkspaceDocumentSelection;
}

/** The current work and stage of a conversation, and the alternatives to choose from. */
export interface ConversationWorkspaceContext {
  readonly bookTitle: string;
  readonly bookOptions: readonly BookOption[];
  readonly stageLabel: string;
  readonly stageOptions: readonly StageOption[];
  readonly stageTree: readonly StageNode[];
}

type Trees = readonly WorkspaceTreeNode[];
type Selection = WorkspaceDocumentSelection | null;

export function conversationWorkspaceContext(
  trees: Trees,
  selection: Selection,
  fallbackTitle = "当前作品",
): ConversationWorkspaceContext {
  const work = openWorkOf(trees, selection);
  const stage = work && textsOf(work).find(isText(selection));
  return {
    bookTitle: work?.label ?? fallbackTitle,
    bookOptions: conversationBookOptions(trees, selection),
    stageLabel: stage?.document.title ?? selection?.title ?? "写作协作",
    /** Computed lazily: a novel has tens of thousands. */
    get stageOptions() {
      return work ? stageOptionsOf(work) : [];
    },
    stageTree: work ? projectConversationStageTree(work) : [],
  };
}

export function openWorkOf(trees: Trees, selection: Selection): WorkspaceTreeNode | undefined {
  return trees.find(
    ({ nodeType, projectId }) => nodeType === "project" && projectId === selection?.projectId,
  );
}

/** Every work with something to open; none before the first document is open. */
export function conversationBookOptions(trees: Trees, open: Selection): readonly BookOption[] {
  if (open === null) return [];
  return trees.flatMap((work) => {
    const { projectId, label, workspaceType } = work;
    const selection = preferredBookSelection(work, open);
    return selection
      ? [{ projectId, label, detail: workspaceTypeLabels[workspaceType], selection }]
      : [];
  });
}

/** A work as the pickers list it. */
export function toPickerOption({ projectId, label, detail }: BookOption) {
  return { id: projectId, label, detail };
}

/**
 * The document to open in a work: the open one if it belongs to the work, else a writable one with
 * the same title, else the first writable one, else the first.
 */
export function preferredBookSelection(work: WorkspaceTreeNode, open: Selection): Selection {
  const texts = textsOf(work);
  const chosen =
    (work.projectId === open?.projectId && texts.find(isText(open))) ||
    texts.find(({ readOnly, document }) => !readOnly && document.title === open?.title) ||
    texts.find(({ readOnly }) => !readOnly) ||
    texts[0];
  return chosen?.document ?? null;
}

type TextNode = WorkspaceTreeNode & { readonly document: WorkspaceDocumentSelection };

const isText = (selection: Selection) => (node: TextNode) =>
  node.document.documentId === selection?.documentId;

/** The nodes of a work that open a document, from top to bottom. */
const textsOf = memoizeWeakly((work: WorkspaceTreeNode): readonly TextNode[] => {
  const texts: TextNode[] = [];
  const collect = (node: WorkspaceTreeNode) => {
    if (opensDocument(node)) texts.push(node);
    node.children.forEach(collect);
  };
  collect(work);
  return texts;
});

function opensDocument(node: WorkspaceTreeNode): node is TextNode {
  return node.document !== undefined;
}

const stageOptionsOf = memoizeWeakly((work: WorkspaceTreeNode): readonly StageOption[] => {
  const options: StageOption[] = [];
  const collect = (node: WorkspaceTreeNode, path: string) => {
    const { document, readOnly = false, nodeType, label } = node;
    if (document) {
      const { documentId, title } = document;
      const detail = path || "书籍根目录";
      options.push({ documentId, label: title, detail, readOnly, selection: document });
    }
    const below = nodeType === "project" ? path : path ? `${path} · ${label}` : label;
    for (const child of node.children) collect(child, below);
  };
  collect(work, "");
  return options;
});
