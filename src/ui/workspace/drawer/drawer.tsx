/*
 * Puts the navigation drawer together with the menus and dialogs that can be opened from it. The
 * panel inside the drawer raises events; the project and library hooks turn them into targets, and
 * a target that is set brings up the matching menu or dialog. One busy flag, read from the app
 * store, goes to the hooks, the panel and most of the dialogs, so that they agree on when changes
 * are held back. Opening other screens is left to the caller's callbacks.
 */
import { useWindowDimensions } from "react-native";
import { canChangeWorkspace } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { WorkspaceAgentResourceDialog } from "@/ui/libraries/bindings/dialog";
import { LibraryDrawerMenu } from "@/ui/libraries/drawer/menu";
import { useLibraryDrawerActions } from "@/ui/libraries/drawer/use-actions";
import { useLibraryDrawerMenu } from "@/ui/libraries/drawer/use-menu";
import { WorkspacePlotStructureDialog } from "@/ui/structure/book/workspace-plot-structure-dialog";
import { WorkspaceLongStructureDialog } from "@/ui/structure/long/workspace-long-structure-dialog";
import { WorkspaceProjectDeleteDialog } from "@/ui/workspace/projects/delete-dialog";
import { WorkspaceProjectMenu } from "@/ui/workspace/projects/menu";
import { WorkspaceProjectRenameDialog } from "@/ui/workspace/projects/rename-dialog";
import { useWorkspaceProjectActions } from "@/ui/workspace/projects/use-workspace-project-actions";
import { WorkspaceDrawerLayer } from "./layer/layer";
import { workspaceDrawerWidth } from "./layer/width";
import type { DrawerFeature } from "./more-features";
import { WorkspaceDrawerPanel } from "./panel";

interface WorkspaceDrawerProps {
  /**
   * Also passed to the library menu's hook, so that menu's state can depend on whether the drawer
   * is shown.
   */
  readonly visible: boolean;
  /** False while a screen that the drawer opened is about to cover it, or does. */
  readonly interactive: boolean;
  readonly onClose: () => void;
  /** Called when a work or a library was opened by its name. */
  readonly onOpenAssistant: () => void;
  /** Called when a library's overview or entry was opened. */
  readonly onOpenLibrary: () => void;
  readonly onOpenAgentTeams: () => void;
  readonly onOpenFeature: (feature: DrawerFeature) => void;
  readonly onOpenSettings: () => void;
}

/** The navigation drawer, with the menus and dialogs that it opens. */
export function WorkspaceDrawer({
  visible,
  interactive,
  onClose,
  onOpenAssistant,
  onOpenLibrary,
  onOpenAgentTeams,
  onOpenFeature,
  onOpenSettings,
}: WorkspaceDrawerProps) {
  const window = useWindowDimensions();
  // True while the app's state rules out a change of workspace, and also while agent resources are
  // being saved, which is checked separately here.
  const busy = useAppStore(
    (app) => !canChangeWorkspace(app) || app.agentResourceState.phase === "saving",
  );
  // Holds the state of the project menu and of each project dialog, along with the handlers that
  // open, submit and close them.
  const project = useWorkspaceProjectActions(busy);
  // Has to come before the library actions, which take its open function as their onManage.
  const libraryMenu = useLibraryDrawerMenu(visible, busy);
  const libraryActions = useLibraryDrawerActions({
    busy,
    onOpenLibrary,
    onOpenAssistant,
    onManage: libraryMenu.open,
  });
  const { structureTarget } = project;
  // Any type but "long" gets the plot structure dialog, and so does a missing target. When the
  // choice changes, React unmounts one dialog and mounts the other, so no state carries over
  // between them.
  const StructureDialog =
    structureTarget?.workspaceType === "long"
      ? WorkspaceLongStructureDialog
      : WorkspacePlotStructureDialog;
  // The menus and dialogs are siblings of the drawer layer, not children of its panel. Most are
  // mounted only while their target is set, so each opening starts with fresh state; the structure
  // dialog stays mounted and is given the target even when there is none. The library menu gets
  // two ways to close: itself, or the drawer as well. The results of the rename and delete submits
  // are dropped with void, and those dialogs learn of work in progress through pending.
  return (
    <>
      <WorkspaceDrawerLayer
        visible={visible}
        interactive={interactive}
        width={workspaceDrawerWidth(window.width)}
        onClose={onClose}
      >
        <WorkspaceDrawerPanel
          busy={busy}
          libraryActions={libraryActions}
          onClose={onClose}
          onOpenAssistant={onOpenAssistant}
          onOpenProjectActions={project.openMenu}
          onOpenAgentTeams={onOpenAgentTeams}
          onOpenFeature={onOpenFeature}
          onOpenSettings={onOpenSettings}
        />
      </WorkspaceDrawerLayer>
      {libraryMenu.target && (
        <LibraryDrawerMenu
          target={libraryMenu.target}
          onClose={libraryMenu.close}
          onCloseDrawer={onClose}
        />
      )}
      {project.projectMenu && (
        <WorkspaceProjectMenu
          {...project.projectMenu}
          disabled={busy}
          onAction={project.handleAction}
          onClose={project.closeMenu}
        />
      )}
      {project.resourceTarget && (
        <WorkspaceAgentResourceDialog
          target={project.resourceTarget}
          onClose={project.closeDialog}
        />
      )}
      {project.renameTarget && (
        <WorkspaceProjectRenameDialog
          target={project.renameTarget}
          pending={busy}
          onCancel={project.closeDialog}
          onSubmit={(title) => void project.submitRename(title)}
        />
      )}
      {project.deleteTarget && (
        <WorkspaceProjectDeleteDialog
          target={project.deleteTarget}
          pending={busy}
          onCancel={project.closeDialog}
          onConfirm={() => void project.submitDelete()}
        />
      )}
      <StructureDialog target={structureTarget} onClose={project.closeStructure} />
    </>
  );
}
