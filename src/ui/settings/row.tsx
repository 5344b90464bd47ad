/*
 * Draws one pressable line of a settings list, with an icon and a label at the start and an
 * optional value and a chevron at the end. It keeps no state: the caller supplies the texts and
 * decides in onPress where the row leads.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface SettingsRowProps {
  readonly icon: IconName;
  readonly label: string;
  /** A short summary of the current setting. */
  readonly value?: string | undefined;
  readonly onPress: () => void;
}

/** Opens a page of the settings. */
export function SettingsRow({ icon, label, value, onPress }: SettingsRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // The accessible name stands in for the texts inside, so the value has to be part of it: "用量"
  // with the value "本机模型统计" is read as "用量，本机模型统计". Without a value, the name is the label alone.
  return (
    <Pressable
      role="button"
      aria-label={value === undefined ? label : `${label}，${value}`}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <AppIcon name={icon} size={22} color={colors.ink} />
      <Text style={styles.label}>{label}</Text>
      <View style={styles.tail}>
        {value !== undefined && (
          <Text numberOfLines={1} style={styles.value}>
            {value}
          </Text>
        )}
        <AppIcon name="chevron-right" size={17} color={colors.faint} />
      </View>
    </Pressable>
  );
}

/**
 * The two maximum widths add up to more than the row: of 400 points, the label may take 240 and
 * the tail 208. When both are long, the tail gives way, but its minimum of 21 keeps room for the
 * chevron of 17.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minHeight: 72,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    // Only the value shrinks: a label that gave up even one point would wrap.
    label: {
      ...typography.body,
      lineHeight: 20,
      flexShrink: 0,
      maxWidth: "60%",
      color: colors.ink,
    },
    tail: {
      maxWidth: "52%",
      minWidth: 21,
      marginLeft: "auto",
      flexShrink: 1,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "flex-end",
      gap: spacing.xxs,
    },
    value: { ...typography.caption, flexShrink: 1, color: colors.muted },
  }),
);
