/*
 * Binds the generic action menu to one work: it derives the entries and the label from the target,
 * and hands that target back with the chosen action.
 */
import type { WorkspaceProjectActionTarget } from "./action-target";
import { type WorkspaceProjectAction, workspaceProjectActionOptions } from "./menu-options";
import type { WorkspaceMenuAnchor } from "./menu-position";
import { WorkspaceTreeActionMenu } from "./tree-action-menu";

interface WorkspaceProjectMenuProps {
  /** Null while the menu is closed. */
  readonly target: WorkspaceProjectActionTarget | null;
  /**
   * Passed on as it is, even when null; only the target decides here whether anything is rendered.
   */
  readonly anchor: WorkspaceMenuAnchor | null;
  readonly disabled?: boolean;
  /**
   * Receives the target too, so the owner needn't look up which work the menu was opened for.
   */
  readonly onAction: (action: WorkspaceProjectAction, target: WorkspaceProjectActionTarget) => void;
  readonly onClose: () => void;
}

export function WorkspaceProjectMenu({
  target,
  anchor,
  disabled = false,
  onAction,
  onClose,
}: WorkspaceProjectMenuProps) {
  if (target === null) return null;
  const { scope, title } = target;
  return (
    <WorkspaceTreeActionMenu
      anchor={anchor}
      options={workspaceProjectActionOptions(target)}
      label={scope ? `${scope.label}阶段操作` : `${title}作品操作`}
      closeLabel="关闭作品操作菜单"
      disabled={disabled}
      onAction={(action) => onAction(action, target)}
      onClose={onClose}
    />
  );
}
