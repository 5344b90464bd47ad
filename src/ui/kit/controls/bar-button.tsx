/*
 * Draws a square icon button for a bar, with no text of its own. The square keeps its size
 * whatever the icon's, so buttons with different icons still line up. The colour follows from
 * `strong` and `disabled`, and pressing tints the square.
 */
import type { Ref } from "react";
import { Pressable, StyleSheet, type View } from "react-native";
import { control, radii } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AppIcon, type IconName } from "./app-icon";

interface BarButtonProps {
  readonly icon: IconName;
  /**
   * The button's only name for a screen reader, since the icon is hidden from it.
   */
  readonly label: string;
  readonly onPress: () => void;
  readonly iconSize?: number;
  /** Black rather than grey, for the bar of the whole app. */
  readonly strong?: boolean;
  /**
   * Left undefined by a button that opens nothing, so that no open or closed state is announced.
   */
  readonly expanded?: boolean | undefined;
  readonly disabled?: boolean;
  readonly ref?: Ref<View>;
}

/** The icon button of a header, as large as a touch target; `IconButton` is the one within content. */
export function BarButton({
  icon,
  label,
  onPress,
  iconSize = 21,
  strong = false,
  expanded,
  disabled = false,
  ref,
}: BarButtonProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // The colour while enabled; `disabled` overrides it below, for a strong button too.
  const color = strong ? colors.ink : colors.muted;
  // The touch area reaches 4 beyond the square on every side.
  return (
    <Pressable
      ref={ref}
      role="button"
      aria-label={label}
      aria-expanded={expanded}
      disabled={disabled}
      hitSlop={4}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && styles.pressed]}
    >
      <AppIcon name={icon} size={iconSize} color={disabled ? colors.faint : color} />
    </Pressable>
  );
}

/**
 * The fixed width and height, not the icon, decide how much room the button takes in its bar.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    button: {
      width: control.minimumTouchTarget,
      height: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.md,
    },
    pressed: { backgroundColor: colors.surfaceHover },
  }),
);
