/*
 * Turns the theme's colors and the design tokens into the text, card, row and bar styles of the
 * usage views, offered as a hook so that components need not handle colors themselves.
 */
import { StyleSheet } from "react-native";
import { radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * Can stand above modelUsageStyles because function declarations are hoisted; a const arrow
 * function in its place would throw when the module loads.
 */
export const useModelUsageStyles = themedStyles(modelUsageStyles);

/**
 * Summary cards stand two to a row: a third would bring the bases to 120% and wraps, and flexGrow
 * stretches the pair over the rest. summaryCard must follow card in a style array for its own gap
 * and padding to win.
 */
function modelUsageStyles(colors: ThemeColors) {
  return StyleSheet.create({
    intro: { gap: spacing.xxs },
    pageTitle: { ...typography.display, color: colors.ink },
    introText: { ...typography.caption, lineHeight: 19, fontWeight: "400", color: colors.muted },
    controls: { gap: spacing.md },
    refresh: { minWidth: 74 }, // as wide with its spinner as with its label
    retry: { alignSelf: "flex-start" },

    card: {
      gap: spacing.md,
      padding: spacing.lg,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    summaryCards: { flexDirection: "row", flexWrap: "wrap", gap: spacing.sm },
    summaryCard: { flexGrow: 1, flexBasis: "40%", minWidth: 0, gap: 2, padding: spacing.md },
    summaryValue: { ...typography.display, fontSize: 18, color: colors.ink },

    entry: { gap: 6 },
    row: { flexDirection: "row", alignItems: "center", gap: spacing.md },
    rowStart: { flex: 1, minWidth: 0 },
    rowEnd: { alignItems: "flex-end" },
    title: { ...typography.caption, fontSize: 13, fontWeight: "600", color: colors.ink },
    errorTitle: { color: colors.danger },
    value: { ...typography.caption, fontWeight: "600", color: colors.ink },
    note: { ...typography.caption, fontWeight: "400", color: colors.muted },
    track: { height: 6, borderRadius: radii.round, backgroundColor: colors.surfaceHover },
    bar: { height: 6, borderRadius: radii.round, backgroundColor: colors.primary },
  });
}
