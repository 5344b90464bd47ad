import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { WorkspaceTreeNode } from "@/domain/workspace/tree-node";

export function sameWorkspaceDocument(
  one: WorkspaceDocumentSelection | null,
  other: WorkspaceDocumentSelection | null,
): boolean {
  return workspaceDocumentKey(one) === workspaceDocumentKey(other);
}

export function workspaceDocumentKey(selection: WorkspaceDocumentSelection | null): string {
  if (selection === null) return "legacy";
  const { workspaceType, projectId, documentId, documentPath } = selection;
  return [workspaceType, projectId, documentId, documentPath].join(":");
}

/** Whether the author may only read a document. What the trees don't hold can't be written. */
export function workspaceSelectionIsReadOnly(
  trees: readonly WorkspaceTreeNode[],
  selection: WorkspaceDocumentSelection | null,
): boolean {
  if (selection === null) return false;
  const root = trees.find(({ projectId }) => projectId === selection.projectId);
  const node = root && documentNodes(root).get(workspaceDocumentKey(selection));
  return node === undefined || node.readOnly === true;
}

/** The tree's own record of a document, with its present title and path. */
export function findWorkspaceDocumentSelection(
  trees: readonly WorkspaceTreeNode[],
  selection: WorkspaceDocumentSelection,
): WorkspaceDocumentSelection | null {
  const root = trees.find(({ projectId }) => projectId === selection.projectId);
  for (const node of root ? documentNodes(root).values() : []) {
    for (const found of [node.characterStateDocument, node.document]) {
      if (found?.documentId === selection.documentId) return found;
    }
  }
  return null;
}

const nodesByRoot = new WeakMap<WorkspaceTreeNode, ReadonlyMap<string, WorkspaceTreeNode>>();

// Asked at every keystroke: a novel's tree has tens of thousands of nodes, so each is read once.
function documentNodes(root: WorkspaceTreeNode): ReadonlyMap<string, WorkspaceTreeNode> {
  const known = nodesByRoot.get(root);
  if (known) return known;
  const nodes = new Map<string, WorkspaceTreeNode>();
  const collect = (node: WorkspaceTreeNode) => {
    for (const document of [node.characterStateDocument, node.document]) {
      const key = document && workspaceDocumentKey(document);
      if (key && !nodes.has(key)) nodes.set(key, node);
    }
    node.children.forEach(collect);
  };
  collect(root);
  nodesByRoot.set(root, nodes);
  return nodes;
}
