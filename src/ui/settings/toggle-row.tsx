import { Pressable, StyleSheet, Text, View } from "react-native";
import { SettingsToggle } from "@/ui/kit/controls/settings-toggle";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface SettingsToggleRowProps {
  readonly label: string;
  readonly description: string;
  readonly value: boolean;
  /** "radio" for one option of a group, "switch" for an independent setting. */
  readonly role: "radio" | "switch";
  readonly disabled: boolean;
  readonly onPress: () => void;
}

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
    <Pressable
      role={role}
      aria-label={`${label}，${description}`}
      aria-checked={value}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && !disabled && styles.pressed]}
    >
      <SettingsText label={label} description={description} />
      <SettingsToggle value={value} />
    </Pressable>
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

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minHeight: 72,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.lg,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    texts: { flexGrow: 1, flexShrink: 1, minWidth: 0, gap: 2 },
    label: { ...typography.body, lineHeight: 20, color: colors.ink },
    description: { ...typography.caption, fontWeight: "400", lineHeight: 18, color: colors.muted },
  }),
);
