/*
 * Frames a settings page with a safe area and a header whose back button works even without a
 * history. The page's own content follows below the header, and useGoBack can also be used without
 * the frame.
 */
import { type Href, useIsFocused, useRouter } from "expo-router";
import type { ReactNode } from "react";
import { StyleSheet } from "react-native";
import { SafeAreaView } from "react-native-safe-area-context";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { ScreenHeader } from "@/ui/kit/controls/screen-header";
import { useReturnedFocus } from "@/ui/kit/modals/use-returned-focus";
import { themedStyles } from "@/ui/theme/themed-styles";

interface SettingsScreenProps {
  readonly title: string;
  readonly children: ReactNode;
  readonly backLabel?: string;
  /** Where the back button leads when the page was opened by its address. */
  readonly parent?: Href;
  /** While true, the back button ignores presses. */
  readonly busy?: boolean;
}

/** The frame of every page of the settings. */
export function SettingsScreen({
  title,
  children,
  backLabel = "返回设置",
  parent = "/settings",
  busy = false,
}: SettingsScreenProps) {
  const styles = useStyles();
  const goBack = useGoBack(parent);
  // The hook gets true while another route covers this page, and false again once the page has the
  // focus.
  useReturnedFocus(!useIsFocused());
  return (
    <SafeAreaView style={styles.screen}>
      <ScreenHeader
        title={title}
        leading={
          <IconButton
            icon="chevron-left"
            accessibilityLabel={backLabel}
            busy={busy}
            onPress={goBack}
          />
        }
      />
      {children}
    </SafeAreaView>
  );
}

/**
 * The history is checked at the press and not at the render, so pages opened meanwhile count. If
 * there is an earlier page, back leads there, even when it isn't the parent. Otherwise the parent
 * replaces this page, which then doesn't stay behind it in the history.
 */
export function useGoBack(parent: Href): () => void {
  const router = useRouter();
  return () => {
    if (router.canGoBack()) router.back();
    else router.replace(parent);
  };
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({ screen: { flex: 1, backgroundColor: colors.canvas } }),
);
