import { KeyboardController } from "react-native-keyboard-controller";

/** What the editor needs of its text field. React Native's `TextInput` satisfies it. */
export interface EditorInput {
  focus(): void;
  blur(): void;
  isFocused(): boolean;
  /** Sets the selection and scrolls it into view. */
  setSelection(start: number, end: number): void;
}

/** Opens the keyboard, even if the field is focused already: a blur would end editing. */
export function enableEditorInputIme(input: EditorInput | null): void {
  if (input?.isFocused()) KeyboardController.setFocusTo("current");
  else input?.focus();
}
