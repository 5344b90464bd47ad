import { AccessibilityInfo, type View } from "react-native";

/** Lets a screen reader go on from here. */
export function moveFocus(to: View): void {
  AccessibilityInfo.sendAccessibilityEvent(to, "focus");
}

/** The phone's screen reader finds its own way back when a layer closes. */
export function useReturnedFocus(_open: boolean): void {}
