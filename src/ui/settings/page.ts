import { StyleSheet } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";

/** How the content of every page of the settings stands below its header. */
export const settingsPage = StyleSheet.create({
  content: {
    width: "100%",
    maxWidth: 640, // on a wide window a row's two ends would lose each other
    alignSelf: "center",
    gap: spacing.xxl,
    padding: spacing.lg,
    paddingBottom: spacing.xxxl,
  },
});
