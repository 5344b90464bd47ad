/*
 * Picks a row's icon by node type for works and documents, and otherwise by the exact label, with
 * the file icon as the fallback.
 */
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { IconName } from "@/ui/kit/controls/app-icon";

/** The groups that every work has are known by their titles. */
const GROUP_ICONS: ReadonlyMap<string, IconName> = new Map([
  ["世界观", "globe"],
  ["剧情设计", "sparkles"],
  ["剧情", "sparkles"],
  ["正文", "folder"],
  ["剧集", "folder"],
  ["人物设计", "user"],
  ["连续性账本", "ledger"],
]);

export function nodeIcon({ nodeType, label, children }: WorkspaceTreeNode): IconName {
  if (nodeType === "project") return "book";
  if (nodeType === "document") return "file";
  // This label depends on the children as well, so it can't be an entry of the table.
  if (label === "人物") return children.length > 0 ? "user" : "file";
  return GROUP_ICONS.get(label) ?? "file";
}
