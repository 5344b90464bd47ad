/*
 * Measures a view's frame and adds its height to its top.
 */
import type { View } from "react-native";
import { frameInWindow } from "./frame-in-window";

export async function bottomInWindow(view: View): Promise<number> {
  const { y, height } = await frameInWindow(view);
  return y + height;
}
