import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import { currentState, reasonOr, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { preferredBookSelection } from "@/ui/workspace/context/conversation-workspace-context";
import type { WorkspaceCreateRequest } from "@/ui/workspace/projects/create-menu";
import {
  workspaceCreationSelectedNewProject,
  workspaceSelectionMatches,
} from "./selection-outcome";

/** What the drawer opens for the author; `onOpened` is called only once that really is open. */
export function useWorkOpening(busy: boolean, onOpened: () => void) {
  const createWorkspace = useAppStore((app) => app.createWorkspace);
  const selectWorkspaceDocument = useAppStore((app) => app.selectWorkspaceDocument);
  const { showError } = useAppToast();

  const open = async (selection: WorkspaceDocumentSelection): Promise<boolean> => {
    await selectWorkspaceDocument(selection);
    const { projectId, documentId } = selection;
    return workspaceSelectionMatches(currentState().activeDocument, projectId, documentId);
  };

  return {
    async createWork(request: WorkspaceCreateRequest) {
      if (busy) return;
      const previousProjectId = currentState().activeDocument?.projectId ?? null;
      await createWorkspace(request);
      const { activeDocument } = currentState();
      if (workspaceCreationSelectedNewProject(previousProjectId, activeDocument)) onOpened();
    },

    async openDocument(projectId: string, documentId: string) {
      const { workspaceTrees } = currentState();
      const selection = findWorkspaceDocumentSelection(workspaceTrees, projectId, documentId);
      if (selection === null || busy) return;
      if (await open(selection)) onOpened();
    },

    /** Opens a work where the author is most likely to go on. */
    async openWork(projectId: string) {
      if (busy) return;
      const { workspaceTrees, activeDocument } = currentState();
      const work = workspaceTrees.find((tree) => tree.projectId === projectId);
      const selection = work && preferredBookSelection(work, activeDocument);
      if (!selection) showError("当前作品没有可打开的文本。");
      else if (await open(selection)) onOpened();
      else showError(reasonOr("无法切换作品，请稍后重试。"));
    },
  };
}
