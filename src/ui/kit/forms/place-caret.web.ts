/*
 * Moves the caret in a textarea and ignores other elements.
 */
import type { TextInput } from "react-native";

export function placeCaret(input: TextInput, caret: number): void {
  if (input instanceof HTMLTextAreaElement) input.setSelectionRange(caret, caret);
}
