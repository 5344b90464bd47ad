/*
 * Builds the themed styles that the web search settings page and its service card share;
 * `flexWrap` and `flexGrow` together let the buttons break into rows and fill them.
 */
import { StyleSheet } from "react-native";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

export const useWebSearchStyles = themedStyles((colors) =>
  StyleSheet.create({
    fill: { flex: 1 },
    cardContent: { gap: spacing.md, padding: spacing.lg },
    buttons: { flexDirection: "row", flexWrap: "wrap", gap: spacing.sm },
    button: { flexGrow: 1 },
    statusTitle: { ...typography.heading, color: colors.ink },
    statusBody: { ...typography.caption, fontWeight: "400", lineHeight: 19, color: colors.muted },
  }),
);
