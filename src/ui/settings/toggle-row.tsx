/*
 * Lays out a setting that is changed in place, with a label and a description beside the control
 * of SwitchRow. SettingsText draws the two texts and can also be used without a switch.
 */
import { StyleSheet, Text, View } from "react-native";
import { SwitchRow } from "@/ui/kit/controls/switch-row";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface SettingsToggleRowProps {
  readonly label: string;
  readonly description: string;
  readonly value: boolean;
  /** "radio" for one option of a group, "switch" for an independent setting. */
  readonly role: "radio" | "switch";
  readonly disabled: boolean;
  /**
   * Gets no new value. The caller works out the next state itself, from the current value or from
   * the option that the row stands for.
   */
  readonly onPress: () => void;
}

/**
 * Holds no state: the control shows the value passed in, so a press has no visible effect until
 * the caller passes another one.
 */
export function SettingsToggleRow({
  label,
  description,
  value,
  role,
  disabled,
  onPress,
}: SettingsToggleRowProps) {
  const styles = useStyles();
  return (
    <SwitchRow
      role={role}
      accessibilityLabel={`${label}，${description}`}
      value={value}
      disabled={disabled}
      onChange={onPress}
      style={styles.row}
    >
      <SettingsText label={label} description={description} />
    </SwitchRow>
  );
}

interface SettingsTextProps {
  readonly label: string;
  readonly description: string;
}

export function SettingsText({ label, description }: SettingsTextProps) {
  const styles = useStyles();
  return (
    <View style={styles.texts}>
      <Text style={styles.label}>{label}</Text>
      <Text style={styles.description}>{description}</Text>
    </View>
  );
}

/**
 * The texts take the width that the control leaves and may shrink below their natural width, so a
 * long description wraps instead of pushing the control out of the row.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minHeight: 72,
      gap: spacing.lg,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
    },
    texts: { flexGrow: 1, flexShrink: 1, minWidth: 0, gap: 2 },
    label: { ...typography.body, lineHeight: 20, color: colors.ink },
    description: { ...typography.caption, fontWeight: "400", lineHeight: 18, color: colors.muted },
  }),
);
