import { StyleSheet } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";

/** The content layout shared by all settings pages. */
export const settingsPage = StyleSheet.create({
  content: {
    width: "100%",
    maxWidth: 640, // keeps a row's label and value close on a wide window
    alignSelf: "center",
    gap: spacing.xxl,
    padding: spacing.lg,
    paddingBottom: spacing.xxxl,
  },
});
