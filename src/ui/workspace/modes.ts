/** The two pages of the workspace, from left to right. */
export const WORKSPACE_MODES = ["chat", "writing"] as const;
export type WorkspaceMode = (typeof WORKSPACE_MODES)[number];

const SHARE_THAT_SWITCHES = 1 / 3;

export function getWorkspacePageOffset(mode: WorkspaceMode, pageWidth: number): number {
  const isLaidOut = Number.isFinite(pageWidth) && pageWidth > 0;
  return isLaidOut && mode === "writing" ? pageWidth : 0;
}

/** The page to settle on after a drag from `start` to the scroll position `offset`. */
export function getWorkspaceModeAfterDrag(
  start: WorkspaceMode,
  offset: number,
  pageWidth: number,
): WorkspaceMode {
  if (!Number.isFinite(offset) || !Number.isFinite(pageWidth) || pageWidth <= 0) return start;
  const threshold = pageWidth * SHARE_THAT_SWITCHES;
  if (start === "chat") return offset >= threshold ? "writing" : "chat";
  return pageWidth - offset >= threshold ? "chat" : "writing";
}
