import { StyleSheet } from "react-native";
import { radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";

/** The padding shared by the field and the preview. */
export const WRITING_PADDING = {
  paddingHorizontal: spacing.xl,
  paddingTop: spacing.lg,
  paddingBottom: 3 * spacing.xxxl, // lets the last line scroll clear of the keyboard
} as const;

export function createEditorScreenStyles(colors: ThemeColors, reading: ReadingTextStyle) {
  return StyleSheet.create({
    workspace: { flex: 1, minHeight: 0, backgroundColor: colors.canvas },
    documentMeta: {
      minHeight: 48,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
    },
    folded: { height: 0, minHeight: 0, overflow: "hidden", borderBottomWidth: 0 },
    localBadge: {
      flexShrink: 0,
      paddingHorizontal: 6,
      paddingVertical: 2,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.xs,
    },
    localBadgeText: { ...typography.micro, fontSize: 9, lineHeight: 12, color: colors.muted },
    toolbar: {
      minHeight: 42,
      flexDirection: "row",
      alignItems: "center",
      paddingHorizontal: spacing.md, // aligns the first label with the text below
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    toolbarControls: { flexDirection: "row", flexShrink: 0, alignItems: "center" },
    toolbarStatus: {
      flexDirection: "row",
      flexShrink: 1, // the count shrinks on a narrow phone with large text
      alignItems: "center",
      gap: 6, // fits a long count beside "保存失败" on a narrow phone
      marginLeft: "auto",
    },
    countLabel: { ...typography.caption, flexShrink: 1, fontSize: 11, color: colors.muted },
    editorLocked: { opacity: 0.58 },
    preview: { flex: 1 },
    previewContent: WRITING_PADDING,
    previewEmpty: { ...typography.body, fontFamily: reading.fontFamily, color: colors.muted },
  });
}
