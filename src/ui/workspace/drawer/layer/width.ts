/**
 * Gives the drawer three quarters of the window up to a cap, or a fixed width if the window's size
 * is unusable.
 */
const WORKSPACE_DRAWER_MAX_WIDTH = 360;
const WORKSPACE_DRAWER_PAGE_RATIO = 0.75;
const WIDTH_IN_UNKNOWN_WINDOW = 270;

export function workspaceDrawerWidth(windowWidth: number): number {
  // Checked first, since NaN would pass through Math.min.
  if (!Number.isFinite(windowWidth) || windowWidth <= 0) return WIDTH_IN_UNKNOWN_WINDOW;
  return Math.min(
    WORKSPACE_DRAWER_MAX_WIDTH,
    Math.round(windowWidth * WORKSPACE_DRAWER_PAGE_RATIO),
  );
}
