/*
 * Sets an empty selection, which starts and ends at `caret`.
 */
import type { TextInput } from "react-native";

export function placeCaret(input: TextInput, caret: number): void {
  input.setSelection(caret, caret);
}
