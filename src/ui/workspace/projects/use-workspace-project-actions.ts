/*
 * Holds which work's menu is open and which dialog follows it, and runs renames and deletions
 * through the app store. Control passes from openMenu to handleAction, which swaps the menu for a
 * dialog, and ends with a submit or a close. All dialogs share one state, so at most one of the
 * returned targets is non-null.
 */
import { useState } from "react";
import { failureMessage, type Outcome } from "@/application/outcome";
import { useAppStore } from "@/ui/app-store";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import type { WorkspaceProjectActionTarget } from "./action-target";
import type { WorkspaceProjectAction } from "./menu-options";
import type { WorkspaceMenuAnchor } from "./menu-position";

interface OpenMenu {
  readonly target: WorkspaceProjectActionTarget;
  readonly anchor: WorkspaceMenuAnchor;
}

interface OpenDialog {
  readonly action: WorkspaceProjectAction;
  readonly target: WorkspaceProjectActionTarget;
}

/** The state and actions of a work's menu and of the dialogs that it leads to. */
export function useWorkspaceProjectActions(busy: boolean) {
  const renameWorkspaceProject = useAppStore((app) => app.renameWorkspaceProject);
  const deleteWorkspaceProject = useAppStore((app) => app.deleteWorkspaceProject);
  const { showSuccess, showError } = useAppToast();
  const [projectMenu, setProjectMenu] = useState<OpenMenu | null>(null);
  const [dialog, setDialog] = useState<OpenDialog | null>(null);

  // Gives the target only to the dialog whose action is open: after handleAction("rename",
  // target), renameTarget is set and the other three are null.
  const targetOf = (action: WorkspaceProjectAction) =>
    dialog?.action === action ? dialog.target : null;
  const renameTarget = targetOf("rename");
  const deleteTarget = targetOf("delete");

  // Only a finished change closes the dialog. After any other outcome its state stays as it was,
  // so the same target can be submitted again.
  const finish = (outcome: Outcome, success: string, failure: string) => {
    if (outcome.status === "done") {
      setDialog(null);
      showSuccess(success);
    } else {
      showError(failureMessage(outcome, failure));
    }
  };

  return {
    projectMenu,
    structureTarget: targetOf("manage-structure"),
    resourceTarget: targetOf("manage-resources"),
    renameTarget,
    deleteTarget,

    openMenu(target: WorkspaceProjectActionTarget, anchor: WorkspaceMenuAnchor) {
      // While a change is running the press is ignored, so no second dialog can be reached through
      // the menu.
      if (!busy) setProjectMenu({ target, anchor });
    },
    closeMenu: () => setProjectMenu(null),
    handleAction(action: WorkspaceProjectAction, target: WorkspaceProjectActionTarget) {
      setProjectMenu(null);
      setDialog({ action, target });
    },

    async submitRename(title: string) {
      if (renameTarget === null) return;
      const { projectId, workspaceType } = renameTarget;
      const renamed = await renameWorkspaceProject(projectId, workspaceType, title);
      finish(renamed, "作品名称已更新。", "作品名称修改失败。");
    },
    async submitDelete() {
      if (deleteTarget === null || busy) return;
      // The title comes from the dialog's target, so the success message can still name the work
      // after its deletion.
      const { projectId, workspaceType, title } = deleteTarget;
      const deleted = await deleteWorkspaceProject(projectId, workspaceType);
      finish(deleted, `${quotedTitle(title)}已删除。`, "作品删除失败。");
    },

    /** Closes the bindings, rename or delete dialog, unless its change is still running. */
    closeDialog() {
      if (!busy) setDialog(null);
    },
    /** The structure dialogs guard their own closing. */
    closeStructure: () => setDialog(null),
  };
}
