/*
 * Translates the app's theme into the one that the router's navigators read, and keeps the parts
 * of DefaultTheme that aren't replaced.
 */
import { DefaultTheme, ThemeProvider } from "expo-router";
import { type ReactNode, useMemo } from "react";
import { useTheme } from "@/ui/theme/provider";

/** Passes the app's colours to the navigator. */
export function NavigationThemeProvider({ children }: { readonly children: ReactNode }) {
  const { colors, colorScheme } = useTheme();
  // Memoized because a new object would make every reader of the navigation theme render again.
  const theme = useMemo(
    () => ({
      ...DefaultTheme,
      dark: colorScheme === "dark",
      colors: {
        primary: colors.primary,
        background: colors.canvas,
        card: colors.surface,
        text: colors.ink,
        border: colors.border,
        notification: colors.info,
      },
    }),
    [colors, colorScheme],
  );
  return <ThemeProvider value={theme}>{children}</ThemeProvider>;
}
