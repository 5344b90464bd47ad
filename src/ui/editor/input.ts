import { KeyboardController } from "react-native-keyboard-controller";

/** A text field as the editor moves it; the phone's own field is one as it stands. */
export interface EditorInput {
  focus(): void;
  blur(): void;
  isFocused(): boolean;
  /** Selects at once and brings the place into view. */
  setSelection(start: number, end: number): void;
}

/** Opens the keyboard, also for a field that has the focus already: losing it would end the typing. */
export function enableEditorInputIme(input: EditorInput | null): void {
  if (input?.isFocused()) KeyboardController.setFocusTo("current");
  else input?.focus();
}
