/**
 * Derives the drawer's width from the window's, with a cap and a fallback.
 */
const MAX_WIDTH = 360;
const SHARE_OF_WINDOW = 0.75;
const WIDTH_IN_UNKNOWN_WINDOW = 270;

/**
 * A window of 400 gives 300, and 480 or more gives 360. Zero, negative and non-finite widths give
 * 270.
 */
export function workspaceDrawerWidth(windowWidth: number): number {
  if (!Number.isFinite(windowWidth) || windowWidth <= 0) return WIDTH_IN_UNKNOWN_WINDOW;
  return Math.min(MAX_WIDTH, Math.round(windowWidth * SHARE_OF_WINDOW));
}
