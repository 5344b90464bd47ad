import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";

/** Whether the document that is open now is the one that the author chose. */
export function workspaceSelectionMatches(
  activeDocument: WorkspaceDocumentSelection | null,
  projectId: string,
  documentId: string,
): boolean {
  return activeDocument?.projectId === projectId && activeDocument.documentId === documentId;
}

/** Whether another work is open now than before the author asked for a new one. */
export function workspaceCreationSelectedNewProject(
  previousProjectId: string | null,
  activeDocument: WorkspaceDocumentSelection | null,
): boolean {
  return activeDocument !== null && activeDocument.projectId !== previousProjectId;
}
