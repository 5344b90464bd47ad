/*
 * Draws a hairline in a soft colour, hidden from screen readers as mere decoration.
 */
import { View } from "react-native";
import { useComponentTheme } from "@/ui/kit/component-theme";

export function Divider() {
  const { styles } = useComponentTheme();
  return <View aria-hidden style={styles.divider} />;
}
