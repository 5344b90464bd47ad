import { AccessibilityInfo, type View } from "react-native";

/** Lets a screen reader go on from here. */
export function moveFocus(to: View): void {
  AccessibilityInfo.sendAccessibilityEvent(to, "focus");
}
