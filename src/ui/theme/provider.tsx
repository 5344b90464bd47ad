/*
 * Settles which palette is in force and hands it down through React context. The provider turns
 * the preference into one of two fixed themes, and `useTheme` reads it anywhere below.
 */
import { createContext, type ReactNode, useContext } from "react";
import { useColorScheme } from "react-native";
import { darkColors, lightColors, type ThemeColors } from "./design-tokens";

export interface Theme {
  readonly colors: ThemeColors;
  readonly colorScheme: "light" | "dark";
}

/**
 * Fixed objects keep the context value identical between renders, so consumers rerender only when
 * the scheme changes.
 */
const THEMES = {
  light: { colors: lightColors, colorScheme: "light" },
  dark: { colors: darkColors, colorScheme: "dark" },
} as const satisfies Record<string, Theme>;

const ThemeContext = createContext<Theme>(THEMES.light);

interface ThemeProviderProps {
  readonly children: ReactNode;
  readonly preference: "system" | "light" | "dark";
}

export function ThemeProvider({ children, preference }: ThemeProviderProps) {
  // The device may report no scheme at all; whatever isn't "dark" counts as light.
  const device = useColorScheme() === "dark" ? "dark" : "light";
  const scheme = preference === "system" ? device : preference;
  return <ThemeContext value={THEMES[scheme]}>{children}</ThemeContext>;
}

export function useTheme(): Theme {
  return useContext(ThemeContext);
}
