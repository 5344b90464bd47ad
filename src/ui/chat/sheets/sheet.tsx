import type { ReactNode } from "react";
import { StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { IconName } from "@/ui/kit/controls/app-icon";
import { BarButton } from "@/ui/kit/controls/bar-button";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface ComposerSheetProps {
  readonly label: string;
  /** The accessibility label of the backdrop. */
  readonly closeLabel: string;
  /** Of the window's height. */
  readonly maxHeightShare?: number;
  readonly children: ReactNode;
  readonly onClose: () => void;
}

/** Leaves room for a header, one choice and two rows, also on a phone held sideways. */
const SMALLEST_MAX_HEIGHT = 320;

/** The floating card at the bottom of the screen that the composer's controls open. */
export function ComposerSheet({
  label,
  closeLabel,
  maxHeightShare = 1,
  children,
  onClose,
}: ComposerSheetProps) {
  const styles = useStyles();
  const { height, fontScale } = useWindowDimensions();
  const bounds = {
    maxHeight: Math.max(SMALLEST_MAX_HEIGHT, height * maxHeightShare) * fontScale,
    marginBottom: useSafeAreaInsets().bottom + spacing.md,
  };
  return (
    <ModalLayer label={label} closeLabel={closeLabel} placement="bottom" onClose={onClose}>
      <View style={[styles.sheet, bounds]}>
        {children}
        <DoubleTapGuard />
      </View>
    </ModalLayer>
  );
}

interface SheetHeaderProps {
  readonly title: string;
  readonly subtitle?: string;
  readonly closeLabel?: string;
  readonly onClose: () => void;
}

export function SheetHeader({ title, subtitle, closeLabel = "关闭", onClose }: SheetHeaderProps) {
  const styles = useStyles();
  return (
    <View style={[styles.header, subtitle !== undefined && styles.tallHeader]}>
      <View style={styles.titles}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        {subtitle !== undefined && <Text style={styles.subtitle}>{subtitle}</Text>}
      </View>
      <SheetButton icon="close" label={closeLabel} onPress={onClose} />
    </View>
  );
}

interface SheetButtonProps {
  readonly icon: IconName;
  readonly label: string;
  readonly onPress: () => void;
}

export function SheetButton(button: SheetButtonProps) {
  return <BarButton {...button} iconSize={18} />;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    sheet: {
      flexShrink: 1,
      overflow: "hidden",
      marginHorizontal: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: 18,
      backgroundColor: colors.surface,
    },
    header: {
      minHeight: 54,
      flexDirection: "row",
      alignItems: "center",
      paddingLeft: spacing.lg,
      paddingRight: spacing.xxs,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    tallHeader: { minHeight: 62 },
    titles: { flex: 1, minWidth: 0, paddingVertical: spacing.xxs },
    title: { ...typography.heading, fontSize: 14, color: colors.ink },
    subtitle: { ...typography.caption, fontSize: 10, color: colors.faint },
  }),
);
