/*
 * Turns the stored font preferences into text styles for the three places where long text is read
 * or written. The result depends on the argument alone, so callers can memoize it. Family names
 * come from the resolver of the platform in use.
 */
import { scaleLineHeight } from "@/domain/preferences/font-choices";
import type { UserPreferences } from "@/domain/preferences/preferences";
import { resolveConversationFontFamily, resolveEditorFontFamily } from "./reading-fonts";

/** The text styles of the conversation, the composer and the editor. */
export interface ReadingTypography {
  readonly conversation: ReadingTextStyle;
  readonly composer: ReadingTextStyle;
  readonly editor: ReadingTextStyle;
}

export interface ReadingTextStyle {
  readonly fontFamily: string;
  readonly fontSize: number;
  readonly lineHeight: number;
  /**
   * Set for the editor alone; the other two styles leave it out.
   */
  readonly letterSpacing?: number;
}

export type ReadingPreferences = Pick<
  UserPreferences,
  "conversationFontFamily" | "conversationFontSize" | "editorFontFamily" | "editorFontSize"
>;

export function createReadingTypography(preferences: ReadingPreferences): ReadingTypography {
  // Shared by conversation and composer, so a message has the same font and size while it is typed
  // and after it is sent. Their line heights differ: the composer passes 22 where the conversation
  // passes 25, each against a size of 14.
  const conversation = {
    fontFamily: resolveConversationFontFamily(preferences.conversationFontFamily),
    fontSize: preferences.conversationFontSize,
  };
  const editorFontSize = preferences.editorFontSize;
  return {
    conversation: { ...conversation, lineHeight: scaleLineHeight(conversation.fontSize, 14, 25) },
    composer: { ...conversation, lineHeight: scaleLineHeight(conversation.fontSize, 14, 22) },
    editor: {
      fontFamily: resolveEditorFontFamily(preferences.editorFontFamily),
      fontSize: editorFontSize,
      lineHeight: scaleLineHeight(editorFontSize, 17, 31),
      letterSpacing: 0.35,
    },
  };
}
