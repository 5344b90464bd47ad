import { useWindowDimensions } from "react-native";
import { canChangeWorkspace } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { WorkspacePlotStructureDialog } from "@/ui/structure/book/workspace-plot-structure-dialog";
import { WorkspaceLongStructureDialog } from "@/ui/structure/long/workspace-long-structure-dialog";
import { WorkspaceProjectDeleteDialog } from "@/ui/workspace/projects/delete-dialog";
import { WorkspaceProjectMenu } from "@/ui/workspace/projects/menu";
import { WorkspaceProjectRenameDialog } from "@/ui/workspace/projects/rename-dialog";
import { useWorkspaceProjectActions } from "@/ui/workspace/projects/use-workspace-project-actions";
import { WorkspaceDrawerLayer } from "./layer";
import { WorkspaceDrawerPanel } from "./panel";
import { workspaceDrawerWidth } from "./width";

interface WorkspaceDrawerProps {
  readonly visible: boolean;
  /** False while a screen that the drawer opened is about to cover it, or does. */
  readonly interactive: boolean;
  readonly onClose: () => void;
  /** Called when a work was opened by its name. */
  readonly onOpenAssistant: () => void;
  readonly onOpenSettings: () => void;
}

/** The navigation drawer, with the menus and dialogs that it opens. */
export function WorkspaceDrawer({
  visible,
  interactive,
  onClose,
  onOpenAssistant,
  onOpenSettings,
}: WorkspaceDrawerProps) {
  const window = useWindowDimensions();
  const busy = useAppStore((app) => !canChangeWorkspace(app));
  const project = useWorkspaceProjectActions(busy);
  const { structureTarget } = project;
  const StructureDialog =
    structureTarget?.workspaceType === "long"
      ? WorkspaceLongStructureDialog
      : WorkspacePlotStructureDialog;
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
          onClose={onClose}
          onOpenAssistant={onOpenAssistant}
          onOpenProjectActions={project.openMenu}
          onOpenSettings={onOpenSettings}
        />
      </WorkspaceDrawerLayer>
      {project.projectMenu && (
        <WorkspaceProjectMenu
          {...project.projectMenu}
          disabled={busy}
          onAction={project.handleAction}
          onClose={project.closeMenu}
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
