import { Stack } from "expo-router";
import type { ReactNode } from "react";
import { useTheme } from "@/ui/theme/provider";

/** A stack without the navigator's header; each screen renders its own. */
export function PlainStack({ children }: { readonly children?: ReactNode }) {
  const { colors } = useTheme();
  const contentStyle = { backgroundColor: colors.canvas };
  return <Stack screenOptions={{ headerShown: false, contentStyle }}>{children}</Stack>;
}
