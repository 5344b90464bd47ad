/*
 * Compares document selections through string keys and tells whether a selection may only be read.
 * A null selection counts as a document of its own, so two nulls are the same and null is
 * editable.
 */
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { selectionKey, type WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import {
  findWorkspaceDocumentSelection,
  workspaceDocumentIsReadOnly,
} from "@/domain/workspace/work-documents";

export function sameWorkspaceDocument(
  one: WorkspaceDocumentSelection | null,
  other: WorkspaceDocumentSelection | null,
): boolean {
  return workspaceDocumentKey(one) === workspaceDocumentKey(other);
}

/**
 * Null needs a fixed key, since `selectionKey` takes only a real selection.
 */
export function workspaceDocumentKey(selection: WorkspaceDocumentSelection | null): string {
  return selection === null ? "legacy" : selectionKey(selection);
}

/** Whether the author may only read a document. What the trees don't hold can't be written. */
export function workspaceSelectionIsReadOnly(
  trees: readonly WorkspaceTreeNode[],
  selection: WorkspaceDocumentSelection | null,
): boolean {
  if (selection === null) return false;
  const { projectId, documentId } = selection;
  // Found by its two ids but then compared by key, so an entry that differs from the selection
  // counts as absent and makes it read-only.
  const present = findWorkspaceDocumentSelection(trees, projectId, documentId);
  return (
    !sameWorkspaceDocument(present, selection) ||
    workspaceDocumentIsReadOnly(trees, projectId, documentId)
  );
}
