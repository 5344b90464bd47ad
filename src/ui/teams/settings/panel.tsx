/*
 * A full-screen window with a title, a back button and a scrolling page for the children.
 * useGuardedClose wraps onClose, and its marks reach the children through UnsavedTextContext.
 */
import type { ComponentPropsWithRef, ReactNode } from "react";
import { ScrollView } from "react-native";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { ScreenHeader } from "@/ui/kit/controls/screen-header";
import { FORM_SCROLL_PROPS } from "@/ui/kit/keyboard/form-scroll-props";
import { FullScreenWindow } from "@/ui/kit/modals/full-screen-window";
import { UnsavedTextContext } from "@/ui/kit/modals/unsaved-text";
import { useGuardedClose } from "@/ui/kit/modals/use-ask-to-leave";
import { useTeamStyles } from "./styles";

interface TeamPanelProps {
  readonly title: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
  /**
   * May carry a ref to the scroll view. FORM_SCROLL_PROPS and the page style are applied after
   * these props and win where both set the same one.
   */
  readonly scrollProps?: ComponentPropsWithRef<typeof ScrollView>;
}

/** A team's editor or a built-in manager's settings, over the list of teams. */
export function TeamPanel({ title, onClose, scrollProps, children }: TeamPanelProps) {
  const styles = useTeamStyles();
  // The window and the back button both use this close. A further button that called onClose
  // directly would bypass the guard.
  const { marks, close } = useGuardedClose(onClose);
  return (
    <FullScreenWindow title={title} onClose={close}>
      <ScreenHeader
        title={title}
        leading={
          <IconButton icon="chevron-left" accessibilityLabel="返回团队列表" onPress={close} />
        }
      />
      <ScrollView {...scrollProps} {...FORM_SCROLL_PROPS} contentContainerStyle={styles.page}>
        <UnsavedTextContext value={marks}>{children}</UnsavedTextContext>
      </ScrollView>
    </FullScreenWindow>
  );
}
