/*
 * Nests the app's providers and keeps the native splash screen up until AppBootstrap hides it. The
 * order matters: ThemeProvider gets the stored appearance, NavigationThemeProvider reads the
 * resulting theme, and RootStack comes innermost, where it can use them all.
 */
import { NavigationBar } from "expo-navigation-bar";
import { preventAutoHideAsync } from "expo-splash-screen";
import { StatusBar } from "expo-status-bar";
import { KeyboardProvider } from "react-native-keyboard-controller";
import { SafeAreaProvider } from "react-native-safe-area-context";
import { useAppStore } from "@/ui/app-store";
import { KitProvider } from "@/ui/kit/provider";
import { ThemeProvider, useTheme } from "@/ui/theme/provider";
import { AppBootstrap } from "./app-bootstrap";
import { NavigationThemeProvider } from "./navigation-theme-provider";
import { PlainStack } from "./plain-stack";
import { StoreErrorToast } from "./store-error-toast";
import { useWindowColors } from "./window-colors";

// Runs when the module loads, before the first render, or the splash screen could disappear by
// itself too early.
preventAutoHideAsync().catch(() => {}); // there is none in a browser

export function RootLayout() {
  const appearance = useAppStore((app) => app.preferences.appearance);
  return (
    <SafeAreaProvider>
      <KeyboardProvider statusBarTranslucent navigationBarTranslucent preserveEdgeToEdge>
        <ThemeProvider preference={appearance}>
          <NavigationThemeProvider>
            <KitProvider>
              <RootStack />
            </KitProvider>
          </NavigationThemeProvider>
        </ThemeProvider>
      </KeyboardProvider>
    </SafeAreaProvider>
  );
}

/**
 * Separate from RootLayout because useTheme has to be called below the ThemeProvider that
 * RootLayout renders.
 */
function RootStack() {
  const { colorScheme } = useTheme();
  // Names the colour of the bars' icons, which must contrast with the theme: light theme, dark
  // icons.
  const barStyle = colorScheme === "light" ? "dark" : "light";
  useWindowColors();
  return (
    <AppBootstrap>
      <StoreErrorToast />
      <StatusBar style={barStyle} />
      <NavigationBar style={barStyle} />
      <PlainStack />
    </AppBootstrap>
  );
}
