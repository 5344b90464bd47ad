/*
 * Lays out a bottom sheet: a header with an optional back button, the titles and a close button,
 * then the caller's children. The sheet is as high as its content needs, up to a share of the
 * window height. That limit is also exported as a hook, so that a list inside can work out how
 * many rows may be visible. The modal layer and the close button share one onClose, and the sheet
 * keeps no open state itself.
 */
import type { ReactNode } from "react";
import { StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface PickerSheetProps {
  readonly title: string;
  readonly subtitle: string;
  /** Leads to the level above, where there is one. */
  readonly onBack?: (() => void) | undefined;
  readonly onClose: () => void;
}

/** A bottom sheet with a heading above a scrolling list. */
export function PickerSheet({
  title,
  subtitle,
  onBack,
  onClose,
  children,
}: PickerSheetProps & { readonly children: ReactNode }) {
  const styles = useStyles();
  const insets = useSafeAreaInsets();
  // The bottom inset is padding inside the maximum height, so it takes space from the children
  // instead of making the sheet higher.
  const bounds = { maxHeight: useMaxSheetHeight(), paddingBottom: insets.bottom };
  return (
    <ModalLayer label={title} closeLabel={`关闭${title}`} placement="bottom" onClose={onClose}>
      <View style={[styles.sheet, bounds]}>
        <View style={styles.header}>
          {onBack && (
            <IconButton icon="chevron-left" accessibilityLabel="返回上一级" onPress={onBack} />
          )}
          <View style={styles.titles}>
            <Text role="heading" numberOfLines={1} style={styles.title}>
              {title}
            </Text>
            <Text numberOfLines={2} style={styles.subtitle}>
              {subtitle}
            </Text>
          </View>
          <IconButton icon="close" accessibilityLabel="关闭" onPress={onClose} />
        </View>
        {children}
        <DoubleTapGuard />
      </View>
    </ModalLayer>
  );
}

/** The maximum height of a picker sheet. */
export function useMaxSheetHeight(): number {
  // A window 800 high gives 624. The value follows rotation and resizing. It covers the header
  // too, so a row count derived from it errs on the high side.
  return useWindowDimensions().height * 0.78;
}

/**
 * The titles take the width between the buttons and may shrink, so a long title is cut off before
 * it can push the close button out.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    sheet: {
      overflow: "hidden",
      borderTopLeftRadius: radii.lg,
      borderTopRightRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    header: {
      minHeight: 68,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    titles: { flex: 1, minWidth: 0 },
    title: { ...typography.heading, fontSize: 14, color: colors.ink },
    subtitle: { ...typography.caption, fontSize: 10, lineHeight: 14, color: colors.muted },
  }),
);
