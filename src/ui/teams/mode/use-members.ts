/*
 * Turns the available team members into references for the composer. Mode, catalog and workspace
 * type come from the store through separate selectors, and the list is derived from them during
 * render.
 */
import { oneLine } from "@/domain/core/text/one-line";
import { availableTeamMembers } from "@/domain/teams/catalog";
import { useAppStore } from "@/ui/app-store";
import type { ComposerReference } from "@/ui/chat/composer/references/rules";

/** The members that "#" can address: none outside team mode, and never an empty list. */
export function useComposerTeamMembers(enabled: boolean): readonly ComposerReference[] | undefined {
  const isTeamMode = useAppStore((app) => app.conversation.agentTeamMode === "team");
  const catalog = useAppStore((app) => app.agentTeamCatalog);
  const workspaceType = useAppStore((app) => app.activeDocument?.workspaceType);
  const members = enabled && isTeamMode ? availableTeamMembers(catalog, workspaceType) : [];
  if (members.length === 0) return undefined;
  // Builds a new array on each render, so callers can't use its identity to detect a change.
  return members.map(({ id, name, description }) => ({
    id,
    domain: "member",
    label: name,
    detail: oneLine(description),
  }));
}
