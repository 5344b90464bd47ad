import { Stack } from "expo-router";
import { useTheme } from "@/ui/theme/theme-provider";

/** Screens one above the other, each with a header of its own. */
export function PlainStack() {
  const { colors } = useTheme();
  const contentStyle = { backgroundColor: colors.canvas };
  return <Stack screenOptions={{ headerShown: false, contentStyle }} />;
}
