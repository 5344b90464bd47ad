/*
 * Tells whether a selected document of a novel is closed to writing, and picks the document to
 * show first when a work opens. Neither function throws for a work without a writable document.
 */
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { refusalToWrite } from "@/domain/novels/documents";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { nearestNode, workOf } from "@/domain/workspace/work-documents";

export function isLongWorkspaceDocumentReadOnly(
  index: LongWorkspaceIndex,
  selection: WorkspaceDocumentSelection,
): boolean {
  return refusalToWrite(index, selection) !== null;
}

/** The document that a work opens with: the first one that the author may write in. */
export function firstWorkspaceDocumentSelection(
  trees: readonly WorkspaceTreeNode[],
  projectId: string,
): WorkspaceDocumentSelection | null {
  // A node that carries no document fails this test just like a read-only one, so the search
  // passes over both.
  const isWritable = ({ document, readOnly }: WorkspaceTreeNode) => document && !readOnly;
  return nearestNode(workOf(trees, projectId), isWritable)?.document ?? null;
}
