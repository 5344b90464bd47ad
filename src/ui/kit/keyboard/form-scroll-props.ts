import { Platform } from "react-native";

/** For a scroll view that holds fields: a tap acts while the keyboard is open, a drag closes it. */
export const FORM_SCROLL_PROPS = {
  keyboardShouldPersistTaps: "handled",
  // A browser takes every scroll for a drag, also the one that follows the caret.
  keyboardDismissMode: Platform.OS === "web" ? "none" : "on-drag",
} as const;
