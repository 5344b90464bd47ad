import type { ComponentProps } from "react";
import { AndroidKeyboardAvoidingView } from "./android-avoiding-view";

type KeyboardAvoidingContainerProps = Omit<
  ComponentProps<typeof AndroidKeyboardAvoidingView>,
  "keyboardVerticalOffset"
>;

/** Around everything with a text field in it, so that it ends where the keyboard begins. */
export function KeyboardAvoidingContainer(props: KeyboardAvoidingContainerProps) {
  return <AndroidKeyboardAvoidingView {...props} />;
}
