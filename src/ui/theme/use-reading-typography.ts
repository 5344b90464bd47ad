import { useMemo } from "react";
import { useAppStore } from "@/ui/app-store";
import { createReadingTypography, type ReadingTypography } from "./reading-typography";

/** The author's fonts and sizes; a new record only when one of them changes. */
export function useReadingTypography(): ReadingTypography {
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
