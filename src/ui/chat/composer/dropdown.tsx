/*
 * Draws a toolbar button with an optional icon, a one-line label and a chevron. It keeps no state
 * of its own: the caller supplies the label and the expanded flag, and opens the sheet when
 * onPress is called.
 */
import { Pressable, type StyleProp, StyleSheet, Text, type ViewStyle } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface ComposerDropdownProps {
  readonly label: string;
  /**
   * Replaces the visible label for screen readers, so it has to name the present choice as well.
   */
  readonly accessibilityLabel: string;
  readonly icon?: IconName;
  readonly disabled: boolean;
  /** Its sheet is open. */
  readonly expanded: boolean;
  /**
   * Applied last, so it wins over both the base and the pressed style.
   */
  readonly style?: StyleProp<ViewStyle>;
  readonly onPress: () => void;
}

/** A control of the toolbar that names the present choice and opens a sheet of the others. */
export function ComposerDropdown({
  label,
  accessibilityLabel,
  icon,
  disabled,
  expanded,
  style,
  onPress,
}: ComposerDropdownProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <Pressable
      role="button"
      aria-label={accessibilityLabel}
      aria-expanded={expanded}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.dropdown, pressed && styles.pressed, style]}
    >
      {icon && <AppIcon name={icon} size={14} color={colors.muted} />}
      <Text numberOfLines={1} style={styles.label}>
        {label}
      </Text>
      <AppIcon name="chevron-down" size={11} color={colors.faint} />
    </Pressable>
  );
}

/**
 * The button and its label may both shrink, so in a narrow row a long label is cut with an
 * ellipsis while the icons keep their size. The minimum width stops the shrinking at a size that
 * can still be touched.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    dropdown: {
      minWidth: control.minimumTouchTarget,
      minHeight: control.minimumTouchTarget,
      flexShrink: 1,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xxs,
      paddingHorizontal: spacing.xxs, // three of them share a row on a phone 360 wide
      borderRadius: radii.md,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    label: { ...typography.composerControl, flexShrink: 1, color: colors.muted },
  }),
);
