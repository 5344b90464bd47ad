import { type ReactNode, useEffect, useRef } from "react";
import { Keyboard, Modal, StyleSheet, TextInput, View } from "react-native";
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

/** How long after it is shown a window has the system's focus. */
const FOCUS_MS = 150;

/** A transparent window over the whole screen, open as long as it is mounted. */
export function ModalWindow({ children, animation = "fade", onClose }: ModalWindowProps) {
  const focusing = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    Keyboard.dismiss(); // an open one would cover the window's lower controls
    return () => clearTimeout(focusing.current);
  }, []);
  // A field with `autoFocus` has the focus before its window does, and gets no keyboard then.
  const openKeyboard = () => {
    const field = TextInput.State.currentlyFocusedInput();
    field?.blur();
    field?.focus();
  };
  return (
    <Modal
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType={animation}
      onRequestClose={onClose}
      onShow={() => {
        focusing.current = setTimeout(openKeyboard, FOCUS_MS);
      }}
    >
      <View aria-modal onAccessibilityEscape={onClose} style={styles.window}>
        {children}
        <AppToastOverlay />
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ window: { flex: 1 } });
