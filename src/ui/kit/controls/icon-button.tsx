/*
 * Draws a small square button that shows just an icon, for use within content. Its touch area is
 * larger than the square, and its sideways reach depends on the distance to the neighbouring
 * buttons. Colour and background follow from the disabled, selected and pressed states.
 */
import type { Ref } from "react";
import { Pressable, type View } from "react-native";
import { useComponentTheme } from "@/ui/kit/component-theme";
import { AppIcon, type IconName } from "./app-icon";
import { toggleButtonProps } from "./selection-props";
import { TouchMargin } from "./touch-margin";

interface IconButtonProps {
  readonly icon: IconName;
  readonly accessibilityLabel: string;
  readonly onPress?: (() => void) | undefined;
  /** A larger icon in the same square. */
  readonly compact?: boolean;
  readonly disabled?: boolean;
  /**
   * Blocks presses like `disabled` but keeps the normal colours.
   */
  readonly busy?: boolean;
  readonly selected?: boolean;
  readonly expanded?: boolean | undefined;
  /** The space to the buttons beside it, which they share as touch area. */
  readonly gap?: number;
  readonly ref?: Ref<View>;
}

/**
 * How far the touch area reaches above and below the square. Sideways it is half of `gap`, so that
 * the areas of two neighbours meet without overlapping: a gap of 4 gives 2 to each, and the
 * default of 12 gives 6, as much as above and below.
 */
const TOUCH_MARGIN = 6;

export function IconButton({
  icon,
  accessibilityLabel,
  onPress,
  compact = false,
  disabled = false,
  busy = false,
  selected,
  expanded,
  gap = 2 * TOUCH_MARGIN,
  ref,
}: IconButtonProps) {
  const { colors, styles } = useComponentTheme();
  const inert = disabled || busy;
  // Disabled comes first, so a selected button that is disabled has a faint icon, though it keeps
  // its selected background.
  const color = disabled ? colors.faint : selected ? colors.ink : colors.muted;
  return (
    <Pressable
      ref={ref}
      role="button"
      aria-label={accessibilityLabel}
      aria-busy={busy}
      {...toggleButtonProps(selected)}
      aria-expanded={expanded}
      disabled={inert}
      hitSlop={{ top: TOUCH_MARGIN, bottom: TOUCH_MARGIN, left: gap / 2, right: gap / 2 }}
      onPress={onPress}
      style={({ pressed }) => [
        styles.iconButton,
        selected && styles.iconButtonSelected,
        pressed && !inert && styles.iconButtonPressed,
      ]}
    >
      <TouchMargin by={TOUCH_MARGIN} sideways={gap / 2} />
      <AppIcon name={icon} size={compact ? 19 : 17} color={color} />
    </Pressable>
  );
}
