import { useState } from "react";
import { ActivityIndicator, Pressable, StyleSheet, Text, View } from "react-native";
import { SettingsToggle } from "@/ui/kit/controls/settings-toggle";
import { control, spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { useTeamStyles } from "./styles";

interface TeamEnableToggleProps {
  /** The accessibility label. */
  readonly label: string;
  readonly value: boolean;
  readonly disabled?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
  /** Its own change is being saved. */
  readonly loading?: boolean;
  readonly onChange: (value: boolean) => void;
}

export function TeamEnableToggle({
  label,
  value,
  disabled = false,
  busy = false,
  loading = false,
  onChange,
}: TeamEnableToggleProps) {
  const { colors } = useTheme();
  const team = useTeamStyles();
  const styles = useStyles();
  const [focused, setFocused] = useState(false);
  const blocked = disabled || busy || loading;
  return (
    <Pressable
      role="switch"
      aria-label={label}
      aria-checked={value}
      aria-busy={busy || loading}
      disabled={blocked}
      onPress={() => onChange(!value)}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      style={({ pressed }) => [
        team.focusable,
        styles.toggle,
        focused && team.focused,
        pressed && !blocked && team.pressed,
        disabled && styles.disabled,
      ]}
    >
      <Text style={team.text}>{value ? "已启用" : "未启用"}</Text>
      {loading ? (
        <View aria-hidden style={styles.spinner}>
          <ActivityIndicator size="small" color={colors.muted} />
        </View>
      ) : (
        <SettingsToggle value={value} />
      )}
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    toggle: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xs,
      paddingHorizontal: spacing.xs,
    },
    disabled: { backgroundColor: colors.surfaceMuted },
    // The size of the switch, so that the row keeps its width.
    spinner: { width: 42, height: 24, alignItems: "center", justifyContent: "center" },
  }),
);
