import { FlatList, Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/app-icon";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/theme-provider";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface PickerOption {
  readonly id: string;
  readonly label: string;
  readonly detail: string;
  readonly icon?: IconName;
  readonly readOnly?: boolean;
  /** Opens a further level instead of choosing. */
  readonly drillDown?: boolean;
}

interface PickerOptionListProps {
  readonly options: readonly PickerOption[];
  /** For the options without one of their own. */
  readonly icon: IconName;
  readonly selectedId: string | null;
  readonly emptyText?: string | undefined;
  readonly onSelect: (option: PickerOption) => void;
}

export function PickerOptionList({
  options,
  icon,
  selectedId,
  emptyText,
  onSelect,
}: PickerOptionListProps) {
  const styles = useStyles();
  return (
    <FlatList
      data={options}
      keyExtractor={({ id }) => id}
      renderItem={({ item }) => (
        <OptionRow
          option={item}
          icon={item.icon ?? icon}
          selected={item.id === selectedId}
          onPress={() => onSelect(item)}
        />
      )}
      ListEmptyComponent={emptyText ? <Text style={styles.empty}>{emptyText}</Text> : null}
      keyboardShouldPersistTaps="handled"
      style={styles.list}
      contentContainerStyle={styles.rows}
    />
  );
}

interface OptionRowProps {
  readonly option: PickerOption;
  readonly icon: IconName;
  readonly selected: boolean;
  readonly onPress: () => void;
}

function OptionRow({ option, icon, selected, onPress }: OptionRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const { label, detail, readOnly, drillDown } = option;
  return (
    <Pressable
      {...(drillDown
        ? { role: "button", "aria-selected": selected, accessibilityHint: "轻点两下查看下一级" }
        : { role: "radio", "aria-checked": selected })}
      aria-label={[label, detail, readOnly && "只读"].filter(Boolean).join("，")}
      onPress={onPress}
      style={({ pressed }) => [styles.row, selected && styles.selected, pressed && styles.pressed]}
    >
      <View style={styles.iconFrame}>
        <AppIcon name={icon} size={18} color={selected ? colors.primary : colors.muted} />
      </View>
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.label}>
          {label}
        </Text>
        <Text numberOfLines={1} style={styles.detail}>
          {readOnly ? `${detail} · 只读` : detail}
        </Text>
      </View>
      {drillDown ? (
        <AppIcon name="chevron-right" size={16} color={colors.faint} />
      ) : (
        selected && <AppIcon name="check" size={18} color={colors.primary} />
      )}
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    list: { flexGrow: 0, flexShrink: 1 },
    rows: { padding: spacing.sm },
    empty: { ...typography.caption, color: colors.muted, padding: spacing.lg },
    row: {
      minHeight: 62,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xs,
      borderRadius: radii.md,
    },
    selected: { backgroundColor: colors.primarySoft },
    pressed: { backgroundColor: colors.surfaceHover },
    iconFrame: {
      width: 34,
      height: 34,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
      backgroundColor: colors.surfaceMuted,
    },
    texts: { flex: 1, minWidth: 0 },
    label: { ...typography.heading, fontSize: 12, lineHeight: 18, color: colors.ink },
    detail: { ...typography.caption, fontSize: 10, lineHeight: 14, color: colors.muted },
  }),
);
