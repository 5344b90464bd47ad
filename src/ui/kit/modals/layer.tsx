import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { spacing } from "@/ui/theme/design-tokens";
import { ModalBackdrop } from "./backdrop";
import { UnsavedTextContext, useLeavingLayer } from "./unsaved-text";
import { ModalWindow } from "./window";

interface ModalLayerProps {
  readonly children: ReactNode;
  readonly label: string;
  /** The accessibility label of the backdrop, for example "关闭模型设置". */
  readonly closeLabel: string;
  /** "center" for a dialog, "bottom" for a sheet. */
  readonly placement?: "center" | "bottom";
  readonly animation?: "fade" | "none";
  readonly onClose: () => void;
}

/**
 * The base of every dialog and sheet: dimmed backdrop, closing, toasts and keyboard avoidance.
 *
 * Open while mounted. A sheet adds the safe area's bottom inset to its own padding.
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
  const padding = {
    paddingTop: insets.top + spacing.lg,
    paddingBottom: placement === "center" ? insets.bottom + spacing.lg : 0,
    paddingHorizontal: placement === "center" ? spacing.lg : 0,
  };
  const { marks, onLeave } = useLeavingLayer(onClose);
  return (
    <ModalWindow label={label} animation={animation} onClose={onLeave}>
      <ModalBackdrop dimmed label={closeLabel} onPress={onLeave} />
      <KeyboardAvoidingContainer style={styles.container}>
        <View style={[styles.content, padding, placement === "bottom" && styles.bottom]}>
          <UnsavedTextContext value={marks}>{children}</UnsavedTextContext>
        </View>
      </KeyboardAvoidingContainer>
    </ModalWindow>
  );
}

const styles = StyleSheet.create({
  container: { flex: 1, pointerEvents: "box-none" },
  content: { flex: 1, justifyContent: "center", pointerEvents: "box-none" },
  bottom: { justifyContent: "flex-end" },
});
