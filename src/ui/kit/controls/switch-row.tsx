import { type ReactNode, useState } from "react";
import { Pressable, type StyleProp, StyleSheet, type ViewStyle } from "react-native";
import { control, radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { SettingsToggle } from "./settings-toggle";

interface SwitchRowProps {
  readonly accessibilityLabel: string;
  readonly accessibilityHint?: string | undefined;
  readonly value: boolean;
  /** Called with the other value: the switch shows what is stored. */
  readonly onChange: (value: boolean) => void;
  /** "radio" for one option of a group. */
  readonly role?: "switch" | "radio";
  readonly disabled?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
  /** Grey instead of the primary colour, for lists with a switch in every row. */
  readonly neutral?: boolean;
  /** Takes the place of the switch, such as a spinner. */
  readonly indicator?: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
  /** Before the switch; without it, this is the bare switch. */
  readonly children?: ReactNode;
}

/** A row that is pressed as a whole to switch something on or off. */
export function SwitchRow({
  accessibilityLabel,
  accessibilityHint,
  value,
  onChange,
  role = "switch",
  disabled = false,
  busy = false,
  neutral = false,
  indicator,
  style,
  children,
}: SwitchRowProps) {
  const styles = useStyles();
  const [focused, setFocused] = useState(false);
  const inert = disabled || busy;
  return (
    <Pressable
      role={role}
      aria-label={accessibilityLabel}
      accessibilityHint={accessibilityHint}
      aria-checked={value}
      aria-busy={busy}
      disabled={inert}
      onPress={() => onChange(!value)}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      style={({ pressed }) => [
        styles.row,
        style,
        pressed && !inert && styles.pressed,
        focused && styles.focused,
      ]}
    >
      {children}
      {indicator || <SettingsToggle neutral={neutral} value={value} />}
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minWidth: control.minimumTouchTarget,
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "center",
      gap: spacing.sm,
      borderWidth: 1,
      borderColor: "transparent",
      borderRadius: radii.md,
      outlineWidth: 0, // the border shows the focus
      outlineStyle: "solid", // the browser's default outline ignores the width
    },
    pressed: { backgroundColor: colors.surfaceHover },
    focused: { borderColor: colors.primary },
  }),
);
