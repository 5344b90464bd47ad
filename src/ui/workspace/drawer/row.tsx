/*
 * Draws one pressable row of the drawer: an icon, a label with an optional subtitle, then an
 * optional badge and a trailing icon. It keeps no state of its own; the props decide the colours,
 * what assistive technology is told and whether a press counts.
 */
import type { ReactNode } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { currentItemProps } from "@/ui/kit/controls/selection-props";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface DrawerRowProps {
  readonly icon: IconName;
  readonly label: string;
  readonly subtitle?: string;
  readonly trailingIcon?: IconName;
  /** A mark at the end of the row. */
  readonly badge?: ReactNode;
  readonly active?: boolean;
  readonly disabled?: boolean;
  /** For the heading of a list that opens below it. */
  readonly expanded?: boolean;
  readonly onPress: () => void;
}

/**
 * In the style list of the `Pressable` a later entry overrides an earlier one, so the background
 * of `disabled` beats `pressed`, which beats `active`. `expanded` has no default: a row that opens
 * nothing leaves it undefined and is not announced as collapsed.
 */
export function DrawerRow({
  icon,
  label,
  subtitle,
  trailingIcon,
  badge,
  active = false,
  disabled = false,
  expanded,
  onPress,
}: DrawerRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Disabled is tested first, so a row that is both disabled and active gets the faint icon.
  const iconColor = disabled ? colors.faint : active ? colors.ink : colors.muted;
  return (
    <Pressable
      role="button"
      {...currentItemProps(active)}
      aria-expanded={expanded}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        active && styles.active,
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      <AppIcon name={icon} size={20} color={iconColor} />
      <View style={styles.texts}>
        <Text numberOfLines={1} style={[styles.label, disabled && styles.disabledLabel]}>
          {label}
        </Text>
        {subtitle && (
          <Text numberOfLines={1} style={styles.subtitle}>
            {subtitle}
          </Text>
        )}
      </View>
      {badge}
      {trailingIcon && <AppIcon name={trailingIcon} size={14} color={colors.faint} />}
    </Pressable>
  );
}

/**
 * `texts` takes the free width and may shrink below the width of its content, so a long label is
 * cut to one line instead of pushing the badge and the trailing icon out of the row.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minHeight: 48,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xxs,
      borderRadius: radii.md,
    },
    active: { backgroundColor: colors.surfaceSelected },
    pressed: { backgroundColor: colors.surfaceHover },
    disabled: { backgroundColor: colors.surfaceMuted },
    texts: { flex: 1, minWidth: 0 },
    label: { ...typography.body, lineHeight: 20, color: colors.ink },
    disabledLabel: { color: colors.faint },
    subtitle: { ...typography.micro, fontWeight: "400", color: colors.faint },
  }),
);
