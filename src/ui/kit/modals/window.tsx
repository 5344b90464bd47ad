import { type ReactNode, useEffect } from "react";
import { Keyboard, Modal, StyleSheet, View } from "react-native";
import { AppToastOverlay } from "@/ui/kit/toasts/app-toast";

export interface ModalWindowProps {
  readonly children: ReactNode;
  /** What a screen reader in a browser says when the window opens; the phone's reads the content. */
  readonly label?: string | undefined;
  /** "slide" for a full page; a browser fades it in. */
  readonly animation?: "fade" | "slide" | "none";
  /** False until the content is positioned; the initial focus waits for it. */
  readonly ready?: boolean;
  /** Called for the back button and Escape; the owner unmounts the window. */
  readonly onClose: () => void;
}

/** A transparent window over the whole screen, open as long as it is mounted. */
export function ModalWindow({ children, animation = "fade", onClose }: ModalWindowProps) {
  // An open keyboard would cover the window's lower controls.
  useEffect(() => Keyboard.dismiss(), []);
  return (
    <Modal
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType={animation}
      onRequestClose={onClose}
    >
      <View aria-modal onAccessibilityEscape={onClose} style={styles.window}>
        {children}
        <AppToastOverlay />
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ window: { flex: 1 } });
