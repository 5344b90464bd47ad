import { StyleSheet } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/** The look of a row in a sheet: an icon's tile, a label above a description, a check mark. */
export const useChoiceRowStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      padding: spacing.sm,
      borderRadius: radii.md,
    },
    selected: { backgroundColor: colors.surfaceSelected },
    pressed: { backgroundColor: colors.surfaceHover },
    tile: {
      width: 32,
      height: 32,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: 9,
      backgroundColor: colors.surfaceMuted,
    },
    selectedTile: { backgroundColor: colors.surface },
    texts: { flex: 1, minWidth: 0 },
    label: { ...typography.caption, fontSize: 13, fontWeight: "600", color: colors.ink },
    description: { fontSize: 10.5, lineHeight: 16, color: colors.faint },
  }),
);
