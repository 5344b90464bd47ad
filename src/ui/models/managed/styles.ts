/*
 * Builds the style sheet shared by the managed model components from the theme's colors and design
 * tokens.
 */
import { StyleSheet } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * A hook, so components call it while rendering to get styles in the theme's colors. Some entries
 * work together: texts takes the free width of a row, which leaves the switch or button beside it
 * its own size, and track hides its overflow so that the square-cornered bar is cut to the rounded
 * ends. Both have the height 6 and should change together.
 */
export const useManagedModelStyles = themedStyles((colors) =>
  StyleSheet.create({
    fill: { flex: 1 },
    page: { gap: spacing.lg },
    block: { gap: spacing.sm },
    card: {
      gap: spacing.sm,
      padding: spacing.lg,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    row: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    actions: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: spacing.sm },
    title: { ...typography.heading, color: colors.ink },
    text: { ...typography.body, lineHeight: 22, color: colors.muted },
    warning: { ...typography.body, lineHeight: 22, fontWeight: "600", color: colors.ink },
    caption: { ...typography.caption, color: colors.faint },
    usable: { color: colors.primary },
    amount: { ...typography.display, color: colors.ink },
    dimmed: { opacity: 0.45 },
    dialogField: { padding: 2 }, // keeps the focus frame from being clipped
    track: {
      height: 6,
      overflow: "hidden",
      borderRadius: radii.round,
      backgroundColor: colors.surfaceSelected,
    },
    bar: { height: 6, backgroundColor: colors.primary },
  }),
);
