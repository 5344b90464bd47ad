/*
 * Turns ids into a document selection by way of the current trees, then has the store select it
 * and reports any outcome but "done" in a toast.
 */
import { failureMessage } from "@/application/outcome";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import { currentState, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { preferredBookSelection } from "@/ui/workspace/context/conversation-workspace-context";

/** Opens another document or work, and shows a toast if that fails. */
export function useTextSwitch(failure: string) {
  const selectWorkspaceDocument = useAppStore((app) => app.selectWorkspaceDocument);
  const { showError } = useAppToast();

  // Null means that the id was not found in the trees; nothing is switched and no toast appears.
  const open = async (selection: WorkspaceDocumentSelection | null) => {
    if (selection === null) return;
    const outcome = await selectWorkspaceDocument(selection);
    if (outcome.status !== "done") showError(failureMessage(outcome, failure));
  };

  return {
    async openDocument(projectId: string, documentId: string) {
      // Read at the time of the call, not of the render, so that an id from an older list is
      // looked up in the present trees.
      const { workspaceTrees } = currentState();
      await open(findWorkspaceDocumentSelection(workspaceTrees, projectId, documentId));
    },
    async openWork(projectId: string) {
      const { workspaceTrees, activeDocument } = currentState();
      const work = workspaceTrees.find((tree) => tree.projectId === projectId);
      // An unknown project id is ignored without a toast.
      if (work) await open(preferredBookSelection(work, activeDocument));
    },
  };
}
