import type { ThemeColors } from "./design-tokens";
import { useTheme } from "./provider";

/** Returns a hook for styles that are built once per palette. */
export function themedStyles<Styles>(build: (colors: ThemeColors) => Styles): () => Styles {
  const cache = new Map<ThemeColors, Styles>();
  const stylesFor = (colors: ThemeColors): Styles => {
    const styles = cache.get(colors) ?? build(colors);
    cache.set(colors, styles);
    return styles;
  };
  return () => stylesFor(useTheme().colors);
}
