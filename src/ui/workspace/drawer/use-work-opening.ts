/*
 * Turns the drawer's requests into store actions and reports back once they have succeeded. Each
 * method gives up while `busy` is set, and looks up the trees only when it is called.
 */
import { failureMessage } from "@/application/outcome";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import { currentState, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { preferredBookSelection } from "@/ui/workspace/context/conversation-workspace-context";
import type { WorkspaceCreateRequest } from "@/ui/workspace/projects/create-menu";

/** Creates and opens works and documents for the drawer; the callbacks are called only on success. */
export function useWorkOpening(busy: boolean, onOpened: () => void, onWorkOpened: () => void) {
  const createWorkspace = useAppStore((app) => app.createWorkspace);
  const selectWorkspaceDocument = useAppStore((app) => app.selectWorkspaceDocument);
  const { showError } = useAppToast();

  return {
    async createWork(request: WorkspaceCreateRequest) {
      if (busy) return;
      const outcome = await createWorkspace(request);
      if (outcome.status === "done") onOpened();
    },

    async openDocument(projectId: string, documentId: string) {
      // Read at the time of the press, so the hook needs no subscription to the trees and does not
      // re-render with them.
      const { workspaceTrees } = currentState();
      const selection = findWorkspaceDocumentSelection(workspaceTrees, projectId, documentId);
      // Ids that no longer match a document in the trees are ignored without a message.
      if (selection === null || busy) return;
      const outcome = await selectWorkspaceDocument(selection);
      if (outcome.status === "done") onOpened();
    },

    /** Opens a work at its preferred document. */
    async openWork(projectId: string) {
      if (busy) return;
      const { workspaceTrees, activeDocument } = currentState();
      const work = workspaceTrees.find((tree) => tree.projectId === projectId);
      const selection = work && preferredBookSelection(work, activeDocument);
      // Reached both when the work is not in the trees and when it yields no document to open.
      if (!selection) return showError("当前作品没有可打开的文本。");
      const outcome = await selectWorkspaceDocument(selection);
      // A work reports through its own callback, so the caller can treat it differently from a
      // document.
      if (outcome.status === "done") onWorkOpened();
      else showError(failureMessage(outcome, "无法切换作品，请稍后重试。"));
    },
  };
}
