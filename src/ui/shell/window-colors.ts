import { setBackgroundColorAsync } from "expo-system-ui";
import { useEffect } from "react";
import { useTheme } from "@/ui/theme/provider";

/** Colours the window behind the screens, which is briefly visible when the phone rotates. */
export function useWindowColors(): void {
  const { colors } = useTheme();
  useEffect(() => {
    setBackgroundColorAsync(colors.canvas).catch(() => {}); // the window keeps the device's colour
  }, [colors]);
}
