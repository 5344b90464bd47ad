import { StyleSheet } from "react-native";
import { radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";

/** Around the text, in the field as in the preview. */
export const WRITING_PADDING = {
  paddingHorizontal: spacing.xl,
  paddingTop: spacing.lg,
  paddingBottom: spacing.xxxl,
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
      paddingHorizontal: spacing.md, // which puts the first word above the text
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    toolbarControls: { flexDirection: "row", flexShrink: 0, alignItems: "center" },
    toolbarStatus: {
      flexDirection: "row",
      flexShrink: 1, // on a narrow phone with large text the count gives way
      alignItems: "center",
      gap: 6, // which leaves a long chapter its count beside "保存失败" on a narrow phone
      marginLeft: "auto",
    },
    countLabel: { ...typography.caption, flexShrink: 1, fontSize: 11, color: colors.muted },
    editorLocked: { opacity: 0.58 },
    preview: { flex: 1 },
    previewContent: WRITING_PADDING,
    previewEmpty: { ...typography.body, fontFamily: reading.fontFamily, color: colors.muted },
  });
}
