import { StyleSheet } from "react-native";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { NODE_ROW_HEIGHT, PROJECT_ROW_HEIGHT } from "./visible-rows";

/** Deeper rows are not indented further, to leave space for their labels. */
const DEEPEST_INDENT = 6;

export function rowIndent(depth: number) {
  return { paddingLeft: spacing.sm + spacing.md * Math.min(depth, DEEPEST_INDENT) };
}

/** The look of the rows of works and of libraries. */
export const useTreeRowStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      height: NODE_ROW_HEIGHT,
      flexDirection: "row",
      alignItems: "center",
      borderRadius: radii.sm,
      userSelect: "none", // a long press is for moving the row
    },
    workRow: { height: PROJECT_ROW_HEIGHT },
    disabledRow: { backgroundColor: colors.surfaceMuted },
    selectedRow: { backgroundColor: colors.surfaceSelected },
    pressable: {
      flex: 1,
      alignSelf: "stretch",
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xs,
      borderRadius: radii.sm,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    label: { ...typography.caption, color: colors.muted, flex: 1 },
    workLabel: { ...typography.treePrimary, color: colors.ink },
    selectedLabel: { color: colors.ink, fontWeight: "700" },
    disabledLabel: { color: colors.faint },
    badge: {
      ...typography.micro,
      color: colors.muted,
      paddingHorizontal: 6,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.xs,
    },
    chevron: { width: 20, alignItems: "center" },
    lastChevron: { width: control.iconButton, alignItems: "center" }, // below the "…" of its work
  }),
);
