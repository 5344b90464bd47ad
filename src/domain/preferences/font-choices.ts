/** The fonts that an author can choose, by the names that preferences store. */
const APPEARANCE_FONT_FAMILY_LABELS = {
  system: "系统默认",
  sans: "黑体",
  yuan: "圆体",
  song: "宋体",
  kai: "楷体",
  fangsong: "仿宋",
} as const;
/**
 * Derived from the labels, so a new font gets its stored name and its label in one step.
 */
export type AppearanceFontFamily = keyof typeof APPEARANCE_FONT_FAMILY_LABELS;

/**
 * The order of these two lists is the order of the choices. The system font is for conversations
 * alone, and song, kai and fangsong are for the editor alone.
 */
export const CONVERSATION_FONT_FAMILIES = ["system", "sans", "yuan"] as const;
export const EDITOR_FONT_FAMILIES = ["song", "kai", "fangsong", "sans", "yuan"] as const;
export type ConversationFontFamily = (typeof CONVERSATION_FONT_FAMILIES)[number];
export type EditorFontFamily = (typeof EDITOR_FONT_FAMILIES)[number];

export const APPEARANCE_FONT_SIZE_LIMITS = { min: 10, max: 24 } as const;

export const DEFAULT_CONVERSATION_FONT_FAMILY = "system";
export const DEFAULT_CONVERSATION_FONT_SIZE = 14;
export const DEFAULT_EDITOR_FONT_FAMILY = "song";
export const DEFAULT_EDITOR_FONT_SIZE = 17;

export interface FontFamilyChoice<Family extends AppearanceFontFamily> {
  readonly value: Family;
  readonly label: string;
}

export function listConversationFontFamilies(): readonly FontFamilyChoice<ConversationFontFamily>[] {
  // map also passes an index and the array, which fontFamilyChoice ignores as it takes one
  // parameter.
  return CONVERSATION_FONT_FAMILIES.map(fontFamilyChoice);
}

export function listEditorFontFamilies(): readonly FontFamilyChoice<EditorFontFamily>[] {
  return EDITOR_FONT_FAMILIES.map(fontFamilyChoice);
}

function fontFamilyChoice<Family extends AppearanceFontFamily>(
  value: Family,
): FontFamilyChoice<Family> {
  return { value, label: APPEARANCE_FONT_FAMILY_LABELS[value] };
}

/** Keeps the proportion that a line height has to its font size. */
export function scaleLineHeight(
  fontSize: number,
  baseFontSize: number,
  baseLineHeight: number,
): number {
  // With a base line height of 25 at size 14, size 10 gives 17.86 and so 18. The base size must
  // not be 0, or the result is no finite number.
  return Math.round((baseLineHeight / baseFontSize) * fontSize);
}
