import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { spacing } from "@/ui/theme/design-tokens";
import { ModalBackdrop } from "./backdrop";
import { ModalWindow } from "./window";

interface ModalLayerProps {
  readonly children: ReactNode;
  readonly label: string;
  /** Spoken for the backdrop, for example "关闭模型设置". */
  readonly closeLabel: string;
  /** A dialog stands in the middle, a sheet lies on the bottom edge. */
  readonly placement?: "center" | "bottom";
  readonly animation?: "fade" | "none";
  readonly onClose: () => void;
}

/**
 * The ground for every dialog and sheet: dimmed backdrop, closing, toasts, room for the keyboard.
 *
 * Open as long as it is mounted. A sheet pads its own foot by the safe area's bottom inset.
 */
export function ModalLayer({
  children,
  label,
  closeLabel,
  placement = "center",
  animation = "fade",
  onClose,
}: ModalLayerProps) {
  const insets = useSafeAreaInsets();
  const room = {
    paddingTop: insets.top + spacing.lg,
    paddingBottom: placement === "center" ? insets.bottom + spacing.lg : 0,
    paddingHorizontal: placement === "center" ? spacing.lg : 0,
  };
  return (
    <ModalWindow label={label} animation={animation} onClose={onClose}>
      <ModalBackdrop dimmed label={closeLabel} onPress={onClose} />
      <KeyboardAvoidingContainer style={styles.container}>
        <View style={[styles.room, room, placement === "bottom" && styles.bottom]}>{children}</View>
      </KeyboardAvoidingContainer>
    </ModalWindow>
  );
}

const styles = StyleSheet.create({
  container: { flex: 1, pointerEvents: "box-none" },
  room: { flex: 1, justifyContent: "center", pointerEvents: "box-none" },
  bottom: { justifyContent: "flex-end" },
});
