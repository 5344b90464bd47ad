import { Platform, Pressable, StyleSheet } from "react-native";
import { useTheme } from "@/ui/theme/provider";

interface ModalBackdropProps {
  readonly label: string;
  readonly dimmed?: boolean;
  readonly onPress: () => void;
}

/** All that is not the panel: a press on it closes the layer. */
export function ModalBackdrop({ label, dimmed = false, onPress }: ModalBackdropProps) {
  const { colors } = useTheme();
  return (
    <Pressable
      role="button"
      aria-label={label}
      tabIndex={Platform.OS === "web" ? -1 : 0} // a keyboard has Escape for it
      onPress={onPress}
      style={[styles.backdrop, dimmed && { backgroundColor: colors.backdrop }]}
    />
  );
}

const styles = StyleSheet.create({
  backdrop: { position: "absolute", inset: 0, cursor: "auto" },
});
