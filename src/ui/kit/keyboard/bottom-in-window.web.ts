/*
 * Computes a view's bottom edge as its measured top plus height.
 */
import type { View } from "react-native";
import { frameInWindow } from "@/ui/kit/frame-in-window";

export async function bottomInWindow(view: View): Promise<number> {
  const { y, height } = await frameInWindow(view);
  return y + height;
}
