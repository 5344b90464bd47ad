/*
 * Gives the browser's writing field and the match layer behind it one shared look. The stylesheet
 * string fixes the box, padding and wrapping, and the function adds what depends on the reading
 * settings and theme. Both layers need the two together, because a difference in font, spacing or
 * padding would move the line breaks and set the highlights beside their words.
 */
import type { CSSProperties } from "react";
import { WRITING_PADDING } from "@/ui/editor/screen-styles";
import type { ThemeColors } from "@/ui/theme/design-tokens";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";

/** CSS that makes the field and the layers behind it wrap their lines identically. */
export const WRITING_TEXT_STYLE = `
  .writing-text {
    box-sizing: border-box; margin: 0; border: 0;
    padding: ${WRITING_PADDING.paddingTop}px ${WRITING_PADDING.paddingHorizontal}px ${WRITING_PADDING.paddingBottom}px;
    white-space: pre-wrap; overflow-wrap: break-word; overflow: hidden scroll; scrollbar-width: thin;
  }
  .writing-field, .writing-matches {
    position: absolute; inset: 0; width: 100%; height: 100%;
    contain: strict; /* a keystroke lays out the field, not the page */
  }
  .writing-field {
    scroll-padding-bottom: 2lh; /* typing scrolls early enough to keep two lines below the caret */
  resize: none; outline: none; background: transparent;
    will-change: transform; /* and is painted on a layer of its own, not on the page's */
  }
  .writing-field::placeholder { color: inherit; opacity: 0.45; }
  .writing-matches { pointer-events: none; }
`;

export function writingTextStyle(reading: ReadingTextStyle, colors: ThemeColors): CSSProperties {
  const { fontFamily, fontSize, lineHeight, letterSpacing = 0 } = reading;
  // React adds "px" to a bare `fontSize` or `letterSpacing` but not to `lineHeight`: 28 would mean
  // 28 times the font size, hence "28px".
  return {
    fontFamily,
    fontSize,
    lineHeight: `${lineHeight}px`,
    letterSpacing,
    color: colors.ink,
    scrollbarColor: `${colors.faint} transparent`, // no track beside a short text
  };
}
