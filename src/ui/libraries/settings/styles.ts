/*
 * Defines the look of the library settings page, with spacing and type from the design tokens and
 * colors from the current theme.
 */
import { StyleSheet } from "react-native";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * Used as a hook, because the colors depend on the theme. `hidden` takes a view out of the layout
 * but leaves it mounted, so its state survives. In `unsaved`, the automatic left margin pushes the
 * label to the far end of its row.
 */
export const useLibrarySettingsStyles = themedStyles((colors) =>
  StyleSheet.create({
    fill: { flex: 1 },
    stack: { gap: spacing.md },
    hidden: { display: "none" },
    card: { gap: spacing.md, padding: spacing.md },
    tabs: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    tabChoice: { flex: 1 },
    unsaved: { ...typography.micro, marginLeft: "auto", color: colors.warning },
    actions: { flexDirection: "row", flexWrap: "wrap", gap: spacing.sm },
    action: { flexGrow: 1 },
    start: { alignSelf: "flex-start" },
    skills: { gap: spacing.xxs },
    heading: { ...typography.heading, color: colors.ink },
    note: { ...typography.caption, lineHeight: 19, fontWeight: "400", color: colors.muted },
    // Long texts scroll inside their field, so that the save button stays within reach.
    prompt: { height: 320, lineHeight: 20, textAlignVertical: "top" },
    skillContent: { height: 240, lineHeight: 20, textAlignVertical: "top" },
  }),
);
