/*
 * Holds the styles shared by the creation defaults pages, their template cards and the unsaved
 * changes dialog. They are built from the theme's colors and the common spacing and type scales,
 * and components get them through the exported hook.
 */
import { StyleSheet } from "react-native";
import { radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

function creationDefaultsStyles(colors: ThemeColors) {
  // Some entries are overrides to be placed after a base style in an array: `statusDirty` replaces
  // just the color of `status`, and `cardActionOff` adds opacity to `cardAction`. At a line height
  // of 19, the description field holds about 6 to 15 lines, less any padding, as 118 / 19 is 6.2
  // and 290 / 19 is 15.3.
  return StyleSheet.create({
    note: { ...typography.caption, fontWeight: "400", lineHeight: 19, color: colors.muted },
    saving: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: spacing.sm },
    status: { ...typography.caption, marginLeft: "auto", color: colors.faint },
    statusDirty: { color: colors.warning },

    editor: { gap: spacing.lg },
    listTitle: {
      ...typography.caption,
      fontSize: 13,
      fontWeight: "600",
      paddingBottom: spacing.sm,
      color: colors.ink,
    },
    card: {
      gap: spacing.md,
      marginBottom: spacing.md,
      padding: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    cardActions: { flexDirection: "row", flexWrap: "wrap", gap: spacing.xxs },
    cardAction: { backgroundColor: "transparent", borderColor: "transparent" },
    cardActionOff: { opacity: 0.5 }, // without a background, faint looks the same as muted
    remove: { marginLeft: "auto" },
    // A longer text scrolls inside: 20,000 characters would be twenty screens of one card.
    description: { minHeight: 118, maxHeight: 290, lineHeight: 19, textAlignVertical: "top" },
    enabled: { justifyContent: "space-between", paddingHorizontal: spacing.xxs },
    enabledText: { ...typography.caption, color: colors.ink },

    dialogButtons: { gap: spacing.sm, marginTop: spacing.xxs },
  });
}

export const useCreationDefaultsStyles = themedStyles(creationDefaultsStyles);
