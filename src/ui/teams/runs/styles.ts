/*
 * Holds the styles shared by the parts of a child card, from the list and card frame to the chips,
 * the opened body and its boxes. They are built from the theme's colours, and components get them
 * through the one exported hook. Several entries are only modifiers that change a single colour
 * and mean little without a base style.
 */
import { StyleSheet } from "react-native";
import { radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * The function is declared further down; function declarations are hoisted, so it can be passed
 * here already.
 */
export const useSubagentCardStyles = themedStyles(createSubagentCardStyles);

function createSubagentCardStyles(colors: ThemeColors) {
  // In a style array later entries win. `runningCard` and `adoptedCard` must therefore follow
  // `card`, and the backgrounds `running`, `completed` and `failed` must follow the chip or box
  // they tint. `minWidth: 0` on `lines` lets long names shrink instead of pushing the row wider.
  return StyleSheet.create({
    list: { gap: spacing.sm },
    card: {
      overflow: "hidden",
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
    },
    runningCard: { borderColor: colors.primaryBorder },
    adoptedCard: { borderColor: colors.success },
    heading: { flexDirection: "row", gap: spacing.sm },
    avatar: {
      width: 26,
      height: 26,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
      backgroundColor: colors.primarySoft,
    },
    lines: { flex: 1, minWidth: 0, gap: spacing.xxs },
    row: {
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      columnGap: 6,
      rowGap: spacing.xxs,
    },
    name: { ...typography.treePrimary, maxWidth: "100%", flexShrink: 1, color: colors.ink },
    chip: {
      maxWidth: "100%",
      flexDirection: "row",
      alignItems: "center",
      gap: 3,
      paddingHorizontal: 6,
      paddingVertical: 2,
      borderRadius: radii.xs,
      backgroundColor: colors.surfaceMuted,
    },
    chipText: { ...typography.micro, flexShrink: 1, color: colors.muted },
    running: { backgroundColor: colors.primarySoft },
    completed: { backgroundColor: colors.successSoft },
    failed: { backgroundColor: colors.dangerSoft },
    successText: { color: colors.success },
    dangerText: { color: colors.danger },
    muted: { ...typography.caption, fontWeight: "400", color: colors.muted },
    summary: { ...typography.caption, color: colors.faint },
    details: {
      gap: spacing.sm,
      padding: spacing.sm,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
      backgroundColor: colors.canvas,
    },
    box: { borderRadius: radii.sm, backgroundColor: colors.surfaceMuted },
    noteBox: { gap: spacing.xxs, padding: spacing.md },
    boxTitle: { ...typography.caption, fontWeight: "700", color: colors.ink },
    boxText: { fontSize: 13, lineHeight: 21, color: colors.muted },
    taskText: { marginHorizontal: spacing.md, marginBottom: spacing.md },
  });
}
