import { setBackgroundColorAsync } from "expo-system-ui";
import { useEffect } from "react";
import { Appearance } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { useTheme } from "@/ui/theme/provider";

/** Gives what Android itself draws around the screens the app's theme. */
export function useWindowColors(): void {
  const { colors } = useTheme();
  const appearance = useAppStore((app) => app.preferences.appearance);
  useEffect(() => {
    // The window behind the screens is briefly visible when the phone rotates.
    setBackgroundColorAsync(colors.canvas).catch(() => {}); // it keeps the device's colour
  }, [colors]);
  useEffect(() => {
    if (appearance === "system") return;
    // Android colours the strip behind its buttons in dialogs by this. The activity handles a change of
    // "uiMode" itself, so that it isn't built anew and no open form is lost.
    Appearance.setColorScheme(appearance);
    return () => Appearance.setColorScheme("unspecified");
  }, [appearance]);
}
