import { Platform, Pressable, StyleSheet } from "react-native";
import { useTheme } from "@/ui/theme/provider";

interface ModalBackdropProps {
  readonly label: string;
  readonly dimmed?: boolean;
  readonly onPress: () => void;
}

/** The full-screen area behind a modal's panel; a press on it closes the modal. */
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
