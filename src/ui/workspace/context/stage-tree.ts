import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";

/** A group or document of a work, as the pickers offer it. */
export interface StageNode {
  readonly id: string;
  readonly label: string;
  readonly nodeType: "group" | "document";
  /** What a choice of this node opens. */
  readonly documentId?: string | undefined;
  readonly readOnly: boolean;
  /** The number of documents in this subtree, including the node's own. */
  readonly documentCount: number;
  readonly children: readonly StageNode[];
}

/** A work's tree for the pickers, memoized per work node. */
export const projectConversationStageTree = memoizeWeakly(
  (work: WorkspaceTreeNode): readonly StageNode[] => new WorkNode(work).children,
);

/** Wraps children lazily: a novel has tens of thousands of nodes. */
class WorkNode implements StageNode {
  private readonly node: WorkspaceTreeNode;
  private cachedChildren: readonly StageNode[] | null = null;
  private cachedCount: number | null = null;
  readonly id: string;
  readonly documentId: string | undefined;

  constructor(node: WorkspaceTreeNode) {
    this.node = node;
    this.id = node.id;
    this.documentId = node.document?.documentId;
  }

  get label() {
    return this.node.document?.title ?? this.node.label;
  }
  get nodeType() {
    return this.node.nodeType === "document" ? "document" : "group";
  }
  get readOnly() {
    return this.node.readOnly === true;
  }
  get documentCount() {
    this.cachedCount ??= countDocuments(this.node);
    return this.cachedCount;
  }
  get children(): readonly StageNode[] {
    this.cachedChildren ??= this.node.children.map((child) => new WorkNode(child));
    return this.cachedChildren;
  }
}

function countDocuments({ document, children }: WorkspaceTreeNode): number {
  let count = document ? 1 : 0;
  for (const child of children) count += countDocuments(child);
  return count;
}

/** The groups to expand so that a document's row is visible. */
export function conversationStageExpansionIds(
  nodes: readonly StageNode[],
  documentId: string | null,
): readonly string[] {
  return (documentId !== null && findDocumentAncestors(nodes, documentId)) || [];
}

/** The nodes above a document, outermost first; null when it is not in the tree. */
function findDocumentAncestors(
  nodes: readonly StageNode[],
  documentId: string,
): readonly string[] | null {
  for (const node of nodes) {
    if (node.documentId === documentId) return [];
    const below = findDocumentAncestors(node.children, documentId);
    if (below) return [node.id, ...below];
  }
  return null;
}

export interface StageRow {
  readonly node: StageNode;
  readonly depth: number;
  /** Null for a row that can't be expanded. */
  readonly expanded: boolean | null;
}

/** Flattens the expanded part of the tree; collapsed subtrees are not visited. */
export function openStageRows(
  nodes: readonly StageNode[],
  expandedIds: ReadonlySet<string>,
): readonly StageRow[] {
  const rows: StageRow[] = [];
  const addRows = (siblings: readonly StageNode[], depth: number) => {
    for (const node of siblings) {
      const canExpand = node.nodeType === "group" && node.children.length > 0;
      const expanded = canExpand ? expandedIds.has(node.id) : null;
      rows.push({ node, depth, expanded });
      if (expanded) addRows(node.children, depth + 1);
    }
  };
  addRows(nodes, 0);
  return rows;
}
