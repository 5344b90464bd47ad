/*
 * Moves the browser's focus through the element's own focus method.
 */
import type { View } from "react-native";

export function moveFocus(to: View): void {
  to.focus();
}
