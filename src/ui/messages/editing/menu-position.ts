import type { EdgeInsets } from "react-native-safe-area-context";
import type { Frame } from "@/ui/kit/frame-in-window";

export interface MenuPosition {
  readonly top: number;
  readonly left: number;
}

interface MenuLayout {
  /** The view that fills the menu's window; the position is relative to it. */
  readonly root: Frame;
  readonly bubble: Frame;
  readonly insets: EdgeInsets;
  readonly width: number;
  readonly height: number;
}

const GAP = 8;
const SIDE_MARGIN = 16;

export function messageMenuWidth(windowWidth: number, fontScale: number, insets: EdgeInsets) {
  const available = windowWidth - insets.left - insets.right - 2 * SIDE_MARGIN;
  return Math.min(200 * Math.max(1, fontScale), available);
}

/** Below the bubble, or above it when there is no room; right edges aligned; inside the safe area. */
export function messageMenuPosition({
  root,
  bubble,
  insets,
  width,
  height,
}: MenuLayout): MenuPosition {
  const minTop = Math.max(0, insets.top - root.y) + GAP;
  const maxTop = Math.max(minTop, root.height - insets.bottom - GAP - height);
  const below = bubble.y - root.y + bubble.height + GAP;
  const preferredTop = below <= maxTop ? below : bubble.y - root.y - height - GAP;
  const right = Math.min(bubble.x - root.x + bubble.width, root.width - insets.right - SIDE_MARGIN);
  return {
    top: Math.max(minTop, Math.min(preferredTop, maxTop)),
    left: Math.max(insets.left + SIDE_MARGIN, right - width),
  };
}
