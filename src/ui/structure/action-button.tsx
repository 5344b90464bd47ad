/*
 * Draws a square icon button whose colours come from the theme and depend on its disabled, danger
 * and pressed states. It keeps no state of its own: the caller passes the flags and gets each
 * press back through the callback.
 */
import { Pressable, StyleSheet } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { radii } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";

interface WorkspaceStructureActionButtonProps {
  readonly icon: IconName;
  readonly label: string;
  readonly disabled: boolean;
  readonly danger?: boolean;
  readonly onPress: () => void;
}

/**
 * Used as the hit slop, this widens the 36-point button by 4 on each side, so presses register
 * over 44 by 44.
 */
const TOUCH_MARGIN = 4;

/** An icon button for one action on a row. */
export function WorkspaceStructureActionButton({
  icon,
  label,
  disabled,
  danger = false,
  onPress,
}: WorkspaceStructureActionButtonProps) {
  const { colors } = useTheme();
  // Disabled is tested before danger, so a disabled destructive button looks faint instead of red.
  const color = disabled ? colors.faint : danger ? colors.danger : colors.muted;
  const pressedColor = danger ? colors.dangerSoft : colors.surfaceHover;
  return (
    <Pressable
      role="button"
      aria-label={label}
      disabled={disabled}
      hitSlop={TOUCH_MARGIN}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        pressed && !disabled && { backgroundColor: pressedColor },
      ]}
    >
      <TouchMargin by={TOUCH_MARGIN} />
      <AppIcon name={icon} size={17} color={color} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: 36,
    height: 36,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: radii.sm,
  },
});
