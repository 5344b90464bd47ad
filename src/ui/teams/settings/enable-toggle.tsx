/*
 * Draws a switch with the words for on and off beside it. It keeps no state of its own: `value`
 * decides both the switch and the words, and a press just reports the wanted value through
 * `onChange`, so the owner has to pass the new value back. Of the three blocking flags, `disabled`
 * alone changes the background, and `loading` alone adds the spinner.
 */
import { ActivityIndicator, StyleSheet, Text, View } from "react-native";
import { SwitchRow } from "@/ui/kit/controls/switch-row";
import { spacing } from "@/ui/theme/design-tokens";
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

/**
 * `loading` is passed on as `busy` too, so presses are ignored while the change is being saved,
 * without the owner setting both flags.
 */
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
  return (
    <SwitchRow
      accessibilityLabel={label}
      value={value}
      disabled={disabled}
      busy={busy || loading}
      onChange={onChange}
      indicator={
        loading && (
          <View aria-hidden style={styles.spinner}>
            <ActivityIndicator size="small" color={colors.muted} />
          </View>
        )
      }
      style={[styles.toggle, disabled && styles.disabled]}
    >
      <Text style={team.text}>{value ? "已启用" : "未启用"}</Text>
    </SwitchRow>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    toggle: { paddingHorizontal: spacing.xs },
    disabled: { backgroundColor: colors.surfaceMuted },
    // The size of the switch, so that the row keeps its width.
    spinner: { width: 42, height: 24, alignItems: "center", justifyContent: "center" },
  }),
);
