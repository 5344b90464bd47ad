import { AccessibilityInfo, type View } from "react-native";

/** Moves the screen reader's focus. */
export function moveFocus(to: View): void {
  AccessibilityInfo.sendAccessibilityEvent(to, "focus");
}
