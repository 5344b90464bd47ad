import type { View } from "react-native";

export interface Frame {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/**
 * The view's frame from the top of the screen, where modals and touch positions begin too. On
 * Android `measureInWindow` leaves out the status bar.
 */
export function frameInWindow(view: Pick<View, "measure">): Promise<Frame> {
  return new Promise((resolve) => {
    view.measure((_left, _top, width, height, x, y) => resolve({ x, y, width, height }));
  });
}
