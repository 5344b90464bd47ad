/*
 * Maps each font choice to a CSS font stack for the web, where the bundler prefers a `.web` module
 * to its namesake. Both modules must therefore export the same functions. A browser takes the
 * first family in a stack that it can use, so each stack ends in a generic one.
 */
import type { ConversationFontFamily, EditorFontFamily } from "@/domain/preferences/font-choices";
import { fontFamilies } from "./design-tokens";

/** The fonts that desktop systems bring for each kind: macOS, Windows, Linux. */
const FONTS = {
  system: fontFamilies.ui,
  song: `"Songti SC", SimSun, "Noto Serif CJK SC", "Source Han Serif SC", ${fontFamilies.editor}`,
  kai: `"Kaiti SC", STKaiti, KaiTi, "LXGW WenKai", "AR PL UKai CN", serif`,
  fangsong: `STFangsong, FangSong, FangSong_GB2312, "Zhuque Fangsong", serif`,
  sans: `"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", "Source Han Sans SC", sans-serif`,
  yuan: `"Yuanti SC", YouYuan, "Resource Han Rounded CN", sans-serif`,
} as const satisfies Record<ConversationFontFamily | EditorFontFamily, string>;

export function resolveConversationFontFamily(choice: ConversationFontFamily): string {
  // The table covers the choices of both types, so a new one fails to compile until it has a
  // stack.
  return FONTS[choice];
}

export function resolveEditorFontFamily(choice: EditorFontFamily): string {
  return FONTS[choice];
}
