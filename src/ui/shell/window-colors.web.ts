import { useEffect } from "react";
import { useTheme } from "@/ui/theme/provider";

/** What the browser draws itself, scroll bars above all, follows the author's choice. */
export function useWindowColors(): void {
  const { colorScheme } = useTheme();
  useEffect(() => {
    document.documentElement.style.colorScheme = colorScheme;
  }, [colorScheme]);
}
