import type { ReactNode } from "react";
import { StyleSheet } from "react-native";
import { SafeAreaView } from "react-native-safe-area-context";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { pageWidth } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { DoubleTapGuard } from "./double-tap-guard";
import { ModalWindow } from "./window";

interface FullScreenWindowProps {
  readonly title: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** One column inside the safe area and above the keyboard. */
export function FullScreenWindow({ title, onClose, children }: FullScreenWindowProps) {
  const styles = useStyles();
  return (
    <ModalWindow label={title} animation="none" onClose={onClose}>
      <SafeAreaView style={styles.screen}>
        <KeyboardAvoidingContainer style={styles.column}>{children}</KeyboardAvoidingContainer>
      </SafeAreaView>
      <DoubleTapGuard />
    </ModalWindow>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    screen: { flex: 1, backgroundColor: colors.canvas },
    column: { ...pageWidth, flex: 1 },
  }),
);
