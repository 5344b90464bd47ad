import { useEffect } from "react";
import { useTheme } from "@/ui/theme/provider";

/** Makes the browser's own UI, such as scroll bars, follow the app's theme. */
export function useWindowColors(): void {
  const { colorScheme } = useTheme();
  useEffect(() => {
    document.documentElement.style.colorScheme = colorScheme;
  }, [colorScheme]);
}
