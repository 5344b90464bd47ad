/*
 * Shows a page in a modal window with a header, a scrolling body and a footer that stays in place
 * below it. The close button and the window's own close request take the same path, which checks
 * closeDisabled before it hands over to dropForm. The owner closes the sheet in onClose by no
 * longer rendering it.
 */
import type { ReactNode } from "react";
import { ScrollView, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { ScreenHeader } from "@/ui/kit/controls/screen-header";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { ModalWindow } from "@/ui/kit/modals/window";

interface AnalysisSheetProps {
  /**
   * Also names the window and the close button for screen readers.
   */
  readonly title: string;
  readonly subtitle?: string | undefined;
  /** At the right of the header. */
  readonly action?: ReactNode;
  /**
   * Lies outside the scroll view but inside the keyboard container, so it stays in view however
   * long the body is.
   */
  readonly footer: ReactNode;
  readonly children: ReactNode;
  /** Also ignores the back key. */
  readonly closeDisabled: boolean;
  /** Closing asks first, since it drops what was typed. */
  readonly unsaved?: boolean;
  readonly onClose: () => void;
}

/** A full page over the screen, open while mounted. */
export function AnalysisSheet({
  title,
  subtitle,
  action,
  footer,
  children,
  closeDisabled,
  unsaved = false,
  onClose,
}: AnalysisSheetProps) {
  const styles = useAnalysisStyles();
  const { top, right, bottom, left } = useSafeAreaInsets();
  // The page fills the whole window, so it has to keep clear of notches and system bars itself.
  const safeArea = {
    paddingTop: top,
    paddingRight: right,
    paddingBottom: bottom,
    paddingLeft: left,
  };
  // Gets `unsaved` along with onClose. PasteSourceSheet leaves `unsaved` at false, since its draft
  // survives closing.
  const dropForm = useDropForm();
  const close = () => {
    // The check is needed here as well as on the button, because a close request from the window
    // does not pass through the button.
    if (!closeDisabled) dropForm(unsaved, onClose);
  };
  return (
    <ModalWindow label={title} animation="slide" onClose={close}>
      <View style={[styles.screen, safeArea]}>
        <KeyboardAvoidingContainer style={styles.fill}>
          <ScreenHeader
            title={title}
            subtitle={subtitle || undefined}
            action={action}
            leading={
              <IconButton
                icon="close"
                accessibilityLabel={`关闭${title}`}
                disabled={closeDisabled}
                onPress={close}
              />
            }
          />
          <ScrollView
            tabIndex={0} // a result has no control by which a keyboard could scroll it
            keyboardShouldPersistTaps="handled"
            contentContainerStyle={styles.sheetBody}
          >
            {children}
          </ScrollView>
          <View style={styles.sheetFooter}>{footer}</View>
        </KeyboardAvoidingContainer>
      </View>
      <DoubleTapGuard />
    </ModalWindow>
  );
}
