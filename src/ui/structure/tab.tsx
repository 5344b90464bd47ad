import { Pressable, StyleSheet, Text, View } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface StructureTabsProps<Key extends string> {
  readonly tabs: readonly { readonly key: Key; readonly label: string }[];
  readonly selected: Key;
  readonly disabled: boolean;
  /** The look for tabs inside a panel, rather than the bar above it. */
  readonly inset?: boolean;
  readonly onSelect: (key: Key) => void;
}

/** The tab bar of a structure dialog. */
export function StructureTabs<Key extends string>({
  tabs,
  selected,
  disabled,
  inset = false,
  onSelect,
}: StructureTabsProps<Key>) {
  const styles = useStyles();
  return (
    <View role="tablist" style={[styles.tabs, inset ? styles.inset : styles.bar]}>
      {tabs.map(({ key, label }) => (
        <StructureTab
          key={key}
          label={label}
          selected={key === selected}
          disabled={disabled}
          onPress={() => onSelect(key)}
        />
      ))}
    </View>
  );
}

interface StructureTabProps {
  readonly label: string;
  readonly selected: boolean;
  readonly disabled: boolean;
  readonly onPress: () => void;
}

/** Looks the same while it is disabled: that lasts only as long as a change is saved. */
function StructureTab({ label, selected, disabled, onPress }: StructureTabProps) {
  const styles = useStyles();
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.tab,
        selected && styles.tabSelected,
        pressed && !disabled && styles.tabPressed,
      ]}
    >
      <Text style={[styles.label, selected && styles.labelSelected]}>{label}</Text>
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    tabs: { flexDirection: "row", gap: spacing.xxs },
    inset: { padding: spacing.xxs, borderRadius: radii.md, backgroundColor: colors.surfaceMuted },
    bar: {
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xs,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    tab: {
      flex: 1,
      minWidth: 0,
      minHeight: 40,
      alignItems: "center",
      justifyContent: "center",
      paddingHorizontal: spacing.xxs,
      borderRadius: radii.sm,
    },
    tabSelected: { backgroundColor: colors.surfaceSelected },
    tabPressed: { backgroundColor: colors.surfaceHover },
    label: { ...typography.caption, fontWeight: "600", textAlign: "center", color: colors.faint },
    labelSelected: { color: colors.ink },
  }),
);
