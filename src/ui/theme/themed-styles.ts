import type { ThemeColors } from "./design-tokens";
import { useTheme } from "./provider";

/** A hook for styles that are built once for each palette, however many components use them. */
export function themedStyles<Styles>(build: (colors: ThemeColors) => Styles): () => Styles {
  const built = new Map<ThemeColors, Styles>();
  const stylesFor = (colors: ThemeColors): Styles => {
    const styles = built.get(colors) ?? build(colors);
    built.set(colors, styles);
    return styles;
  };
  return () => stylesFor(useTheme().colors);
}
