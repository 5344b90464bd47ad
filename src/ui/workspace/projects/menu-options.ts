/*
 * Chooses the entries of a work's menu from its target, as plain data that the menu component
 * renders and reports back by action.
 */
import type { WorkspaceProjectActionTarget } from "./action-target";
import type { WorkspaceTreeActionOption } from "./tree-action-menu";

export type WorkspaceProjectAction = "manage-structure" | "manage-resources" | "rename" | "delete";

/** The menu entries for a work, or for one part of its structure. */
export function workspaceProjectActionOptions(
  target: WorkspaceProjectActionTarget | null,
): readonly WorkspaceTreeActionOption<WorkspaceProjectAction>[] {
  // A null target has no scope either, so it gets the full list.
  const scope = target?.scope;
  if (scope) {
    return [{ action: "manage-structure", icon: "settings", label: `管理${scope.label}结构` }];
  }
  // The entries below concern the whole work, so a scoped menu leaves out renaming and deletion.
  return [
    { action: "manage-structure", icon: "settings", label: "结构管理" },
    { action: "manage-resources", icon: "library", label: "资料绑定" },
    { action: "rename", icon: "edit", label: "修改名称" },
    { action: "delete", icon: "trash", label: "删除作品", danger: true },
  ];
}
