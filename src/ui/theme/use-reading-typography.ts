/*
 * Derives the reading styles from the font preferences in the app store.
 */
import { useMemo } from "react";
import { useAppStore } from "@/ui/app-store";
import { createReadingTypography, type ReadingTypography } from "./reading-typography";

/** The author's fonts and sizes, memoized. */
export function useReadingTypography(): ReadingTypography {
  // Each preference is selected by itself, which gives `useMemo` plain values to compare. An
  // object put together in one selector would be new on each run and defeat the memo.
  const conversationFontFamily = useAppStore((app) => app.preferences.conversationFontFamily);
  const conversationFontSize = useAppStore((app) => app.preferences.conversationFontSize);
  const editorFontFamily = useAppStore((app) => app.preferences.editorFontFamily);
  const editorFontSize = useAppStore((app) => app.preferences.editorFontSize);
  return useMemo(
    () =>
      createReadingTypography({
        conversationFontFamily,
        conversationFontSize,
        editorFontFamily,
        editorFontSize,
      }),
    [conversationFontFamily, conversationFontSize, editorFontFamily, editorFontSize],
  );
}
