/*
 * Adds the feedback views' own entries to the themed marketplace styles. They are spread last, so
 * they win if a name exists in both.
 */
import { StyleSheet } from "react-native";
import { marketplaceStyles } from "@/ui/community/styles";
import { radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

export const useFeedbackStyles = themedStyles((colors) => ({
  ...marketplaceStyles(colors),
  ...StyleSheet.create({
    image: {
      width: "100%",
      height: 200,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    preview: { gap: spacing.xxs },
  }),
}));
