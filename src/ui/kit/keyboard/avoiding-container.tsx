import type { ComponentProps } from "react";
import { AndroidKeyboardAvoidingView } from "./android-avoiding-view";

type KeyboardAvoidingContainerProps = Omit<
  ComponentProps<typeof AndroidKeyboardAvoidingView>,
  "keyboardVerticalOffset"
>;

/** Wraps any content with a text field, so that it ends above the keyboard. */
export function KeyboardAvoidingContainer(props: KeyboardAvoidingContainerProps) {
  return <AndroidKeyboardAvoidingView {...props} />;
}
