/*
 * Defines the styles of the draw picker and exports them as a hook that builds them from the
 * theme's colors. Header, tabs and footer keep the height of their content, and the body has flex
 * 1, so it takes what is left of the card's height.
 */
import { StyleSheet } from "react-native";
import { control, radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * The factory is a function declaration and therefore hoisted, so it can be passed here ahead of
 * its definition.
 */
export const useDrawPickerStyles = themedStyles(createDrawPickerStyles);

function createDrawPickerStyles(colors: ThemeColors) {
  // Spread into body and footer, which puts a hairline above each of them.
  const rule = { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.borderSoft };
  // The compact entry sets nothing but vertical padding, so it must come after header or footer in
  // a style array to win there; their horizontal padding stays.
  return StyleSheet.create({
    card: {
      flexShrink: 1,
      overflow: "hidden",
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.canvas,
    },
    header: {
      flexDirection: "row",
      alignItems: "center",
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
    },
    compact: { paddingVertical: spacing.xxs },
    titles: { flex: 1, minWidth: 0 },
    row: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    title: { ...typography.title, color: colors.ink },
    caption: { ...typography.caption, color: colors.muted },
    stop: { minHeight: control.minimumTouchTarget },
    tabs: { paddingBottom: spacing.sm },
    compactTabs: { paddingBottom: spacing.xxs },
    body: { ...rule, flex: 1 },
    bodyContent: { gap: spacing.sm, paddingHorizontal: spacing.md, paddingVertical: spacing.sm },
    notice: {
      ...typography.caption,
      padding: spacing.sm,
      borderRadius: radii.sm,
      color: colors.ink,
      backgroundColor: colors.warningSoft,
    },
    task: { borderRadius: radii.sm, backgroundColor: colors.surfaceMuted },
    taskText: { ...typography.body, padding: spacing.md, paddingTop: 0, color: colors.muted },
    footer: {
      ...rule,
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
      backgroundColor: colors.surface,
    },
    note: { maxHeight: control.inputHeight * 1.5 },
    action: { flex: 1 },
  });
}
