import { setBackgroundColorAsync } from "expo-system-ui";
import { useEffect } from "react";
import { useTheme } from "@/ui/theme/provider";

/** Colours the window behind the screens, which shows for a moment when the phone is turned. */
export function useWindowColors(): void {
  const { colors } = useTheme();
  useEffect(() => {
    setBackgroundColorAsync(colors.canvas).catch(() => {}); // the window keeps the device's colour
  }, [colors]);
}
