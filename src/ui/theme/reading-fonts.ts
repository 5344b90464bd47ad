/*
 * Maps font choices to Android's generic families, so several choices end in the same font.
 */
import type { ConversationFontFamily, EditorFontFamily } from "@/domain/preferences/font-choices";
import { fontFamilies } from "./design-tokens";

// Android brings one Chinese font with serifs and one without.

export function resolveConversationFontFamily(choice: ConversationFontFamily): string {
  return choice === "system" ? fontFamilies.ui : "sans-serif";
}

export function resolveEditorFontFamily(choice: EditorFontFamily): string {
  if (choice === "song") return fontFamilies.editor;
  // Both get the serif font, which is also what "song" resolves to.
  return choice === "kai" || choice === "fangsong" ? "serif" : "sans-serif";
}
