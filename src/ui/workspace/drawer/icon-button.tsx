import { useEffect, useRef } from "react";
import { Pressable, StyleSheet, type View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { control, radii } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { moveFocus } from "./move-focus";

interface DrawerIconButtonProps {
  readonly icon: IconName;
  readonly label: string;
  /** For the first control of a layer, where a screen reader starts. */
  readonly focusOnMount?: boolean;
  readonly onPress: () => void;
}

export function DrawerIconButton({
  icon,
  label,
  focusOnMount = false,
  onPress,
}: DrawerIconButtonProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const ref = useRef<View>(null);
  useEffect(() => {
    if (focusOnMount && ref.current) moveFocus(ref.current);
  }, [focusOnMount]);
  return (
    <Pressable
      ref={ref}
      role="button"
      aria-label={label}
      hitSlop={4}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && styles.pressed]}
    >
      <AppIcon name={icon} size={21} color={colors.muted} />
    </Pressable>
  );
}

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
