/*
 * Builds the string keys under which works and groups count as expanded, finds the keys that
 * reveal a document, and derives new key sets. The functions never change a set they are given, so
 * it can be held as React state.
 */
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";

/** The keys of the expanded works and groups. */
export type ExpandedKeys = ReadonlySet<string>;

export function getProjectExpansionKey(projectId: string): string {
  return `project:${encodeURIComponent(projectId)}`;
}

export function getNodeExpansionKey(projectId: string, nodeId: string): string {
  // Encoding takes the colons out of the ids and keeps the parts apart: "a:b" with "c" gives
  // node:a%3Ab:c, while "a" with "b:c" gives node:a:b%3Ac.
  return `node:${encodeURIComponent(projectId)}:${encodeURIComponent(nodeId)}`;
}

/** The keys to expand so that a document's row is visible: its work and its ancestor groups. */
export function getDocumentExpansionKeys(
  projectId: string,
  nodes: readonly WorkspaceTreeNode[],
  documentId?: string,
): readonly string[] {
  // A missing or unknown document leaves no groups, so only the work's own key is returned.
  const groups = documentId ? (groupsAbove(nodes, documentId) ?? []) : [];
  return [
    getProjectExpansionKey(projectId),
    ...groups.map(({ id }) => getNodeExpansionKey(projectId, id)),
  ];
}

/**
 * A node's own id counts only if it has neither a document nor children; a node with a document is
 * compared by the document's id alone.
 */
export function nodeMatchesDocument(
  { id, document, children }: WorkspaceTreeNode,
  documentId: string | undefined,
): boolean {
  if (!documentId) return false;
  if (document) return document.documentId === documentId;
  return children.length === 0 && id === documentId;
}

/** Outermost first; null when no node below has the document. */
function groupsAbove(
  nodes: readonly WorkspaceTreeNode[],
  documentId: string,
): readonly WorkspaceTreeNode[] | null {
  for (const node of nodes) {
    // An empty array is truthy, so the caller one level up sees a match and puts its own node in
    // front.
    if (nodeMatchesDocument(node, documentId)) return [];
    const below = node.children.length > 0 && groupsAbove(node.children, documentId);
    if (below) return [node, ...below];
  }
  return null;
}

export function withKeys(expanded: ExpandedKeys, keys: readonly string[]): ExpandedKeys {
  // Returning the same set when nothing is new lets React skip the state update.
  return keys.every((key) => expanded.has(key)) ? expanded : new Set([...expanded, ...keys]);
}

export function withToggledKey(expanded: ExpandedKeys, key: string): ExpandedKeys {
  const toggled = new Set(expanded);
  // delete returns false if the key was absent, which is the case for adding it.
  if (!toggled.delete(key)) toggled.add(key);
  return toggled;
}
