import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";

type Trees = readonly WorkspaceTreeNode[];

/** What to open for a document id of a work. */
export function findWorkspaceDocumentSelection(
  trees: Trees,
  projectId: string,
  documentId: string,
): WorkspaceDocumentSelection | null {
  const node = nodeOfDocument(trees, projectId, documentId);
  return documentsOf(node).find((document) => document.documentId === documentId) ?? null;
}

/** A document that is in no tree counts as read-only. */
export function workspaceDocumentIsReadOnly(
  trees: Trees,
  projectId: string,
  documentId: string,
): boolean {
  const node = nodeOfDocument(trees, projectId, documentId);
  return node === undefined || node.readOnly === true;
}

const lastAsked = new WeakMap<
  WorkspaceTreeNode,
  { readonly documentId: string; readonly node: WorkspaceTreeNode | undefined }
>();

function nodeOfDocument(trees: Trees, projectId: string, documentId: string) {
  const work = workOf(trees, projectId);
  if (!work) return undefined;
  // Cached by the identity of the tree: every keystroke looks up the open document among thousands.
  const last = lastAsked.get(work);
  if (last?.documentId === documentId) return last.node;
  const holds = (node: WorkspaceTreeNode) =>
    node.document?.documentId === documentId ||
    node.characterStateDocument?.documentId === documentId;
  const node = nearestNode(work, holds);
  lastAsked.set(work, { documentId, node });
  return node;
}

function documentsOf(node: WorkspaceTreeNode | undefined): readonly WorkspaceDocumentSelection[] {
  return [node?.document, node?.characterStateDocument].filter((document) => document != null);
}

export function workOf(trees: Trees, projectId: string): WorkspaceTreeNode | undefined {
  return trees.find((tree) => tree.projectId === projectId);
}

/** Breadth first, so the match nearest to the root wins. */
export function nearestNode(
  work: WorkspaceTreeNode | undefined,
  matches: (node: WorkspaceTreeNode) => unknown,
): WorkspaceTreeNode | undefined {
  const nodes = work ? [work] : [];
  for (const node of nodes) {
    if (matches(node)) return node;
    for (const child of node.children) nodes.push(child);
  }
  return undefined;
}
