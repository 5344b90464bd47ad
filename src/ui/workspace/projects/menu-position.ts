import type { Frame } from "@/ui/kit/frame-in-window";

/** The frame of the pressed control in the window, measured when the menu opened. */
export type WorkspaceMenuAnchor = Frame;

export interface MenuPosition {
  readonly left: number;
  readonly top: number;
  readonly width: number;
}

interface WindowSize {
  readonly width: number;
  readonly height: number;
}

const WINDOW_MARGIN = 8;

/** A menu of plain rows. */
export function getWorkspaceProjectMenuPosition(
  anchor: WorkspaceMenuAnchor,
  window: WindowSize,
  optionCount: number,
): MenuPosition {
  return positionBeside(anchor, window, { width: 220, height: optionCount * 44 + 12 });
}

/** A menu with a heading, whose rows each have a line of description. */
export function getWorkspaceCreateMenuPosition(
  anchor: WorkspaceMenuAnchor,
  window: WindowSize,
  rowCount = 3,
): MenuPosition {
  return positionBeside(anchor, window, { width: 240, height: 56 + Math.max(0, rowCount) * 56 });
}

/** Right-aligned with the control: below it if the menu fits, else above. */
function positionBeside(
  anchor: WorkspaceMenuAnchor,
  window: WindowSize,
  menu: { readonly width: number; readonly height: number },
): MenuPosition {
  const width = Math.min(menu.width, Math.max(0, window.width - 2 * WINDOW_MARGIN));
  const below = anchor.y + anchor.height;
  const fitsBelow = below + menu.height <= window.height - WINDOW_MARGIN;
  return {
    left: withinWindow(anchor.x + anchor.width - width, width, window.width),
    top: withinWindow(fitsBelow ? below : anchor.y - menu.height, menu.height, window.height),
    width,
  };
}

function withinWindow(start: number, size: number, windowSize: number): number {
  const last = Math.max(WINDOW_MARGIN, windowSize - size - WINDOW_MARGIN);
  return Math.min(Math.max(start, WINDOW_MARGIN), last);
}
