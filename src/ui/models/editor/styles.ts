/*
 * Style hook for the model editor's form: its rows, its buttons and the chips that can be ticked.
 * The ticked styles hold only what differs, so they have to come after their base style:
 * chipTicked changes the border colour and adds a background, and chipLabelTicked overrides the
 * weight and colour of chipLabel.
 */
import { StyleSheet } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * In fill, minWidth 0 lets long content shrink instead of widening its row.
 */
export const useEditorStyles = themedStyles((colors) =>
  StyleSheet.create({
    editor: { gap: spacing.lg },
    title: { ...typography.title, flex: 1, color: colors.ink },
    row: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    fill: { flex: 1, minWidth: 0 },
    fetchButton: { alignSelf: "stretch", minWidth: 56 },
    deleteKeyButton: { alignSelf: "flex-start" },
    actions: { flexDirection: "row", flexWrap: "wrap", gap: spacing.sm },
    action: { flexGrow: 1, flexBasis: 150 },
    chips: { flexDirection: "row", flexWrap: "wrap", gap: 6 },
    chip: {
      minHeight: 40,
      flexGrow: 1,
      alignItems: "center",
      justifyContent: "center",
      paddingHorizontal: spacing.sm,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.sm,
    },
    chipTicked: { borderColor: colors.primary, backgroundColor: colors.primarySoft },
    chipLabel: { ...typography.caption, color: colors.muted },
    chipLabelTicked: { fontWeight: "600", color: colors.ink },
    pressed: { opacity: 0.72 },
  }),
);
