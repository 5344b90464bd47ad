import { findNodeHandle, type View } from "react-native";
import { KeyboardControllerNative } from "react-native-keyboard-controller";
import { frameInWindow } from "@/ui/kit/frame-in-window";

/** The bottom edge of a view; the keyboard library knows it under translucent bars as well. */
export async function bottomInWindow(view: View): Promise<number> {
  try {
    const tag = findNodeHandle(view);
    if (tag === null) throw new Error("The view has no native one.");
    const { y, height } = await KeyboardControllerNative.viewPositionInWindow(tag);
    return y + height;
  } catch {
    const { y, height } = await frameInWindow(view); // less exact, and always there
    return y + height;
  }
}
