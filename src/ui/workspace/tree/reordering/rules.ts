import type { ReorderRequest } from "@/domain/core/lists/in-order";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { longChapterOrderMovesRecordedChapters } from "@/domain/novels/changes/chapter-order";

type Siblings = readonly WorkspaceTreeNode[];

/** What to save when the node at `from` goes to `to`; null when there is nothing to save. */
export function reorderRequest(
  siblings: Siblings,
  from: number,
  to: number,
): ReorderRequest | "passes-recorded" | null {
  if (from === to || to < 0 || to >= siblings.length) return null;
  const nodeIds = siblings.map(({ id }) => id);
  const locked = new Set(siblings.filter(({ orderLocked }) => orderLocked).map(({ id }) => id));
  if (longChapterOrderMovesRecordedChapters(locked, nodeIds, moved(nodeIds, from, to))) {
    return "passes-recorded";
  }
  const documentIds = siblings.flatMap(({ document }) => document?.documentId ?? []);
  if (documentIds.length < siblings.length) return null;
  return { expectedDocumentIds: documentIds, documentIds: moved(documentIds, from, to) };
}

export function canMoveTo(siblings: Siblings, from: number, to: number): boolean {
  const [node, neighbour] = [siblings[from], siblings[to]];
  return Boolean(node && neighbour && !node.orderLocked && !neighbour.orderLocked);
}

/**
 * The index at which a row dragged `rowsDown` rows is dropped: past each row whose middle it
 * crossed.
 */
export function dropIndex(from: number, rowsDown: number, count: number): number {
  const passed = Math.max(0, Math.ceil(Math.abs(rowsDown)) - 1);
  return Math.min(Math.max(from + Math.sign(rowsDown) * passed, 0), count - 1);
}

function moved(ids: readonly string[], from: number, to: number): string[] {
  const order = ids.filter((_, index) => index !== from);
  order.splice(to, 0, ...ids.slice(from, from + 1));
  return order;
}
