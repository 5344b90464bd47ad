/*
 * Shows a picker's options as rows of one fixed height, with the selected one marked and scrolled
 * to on mount. The row height is worked out here from the font scale and handed to PickerRows,
 * which computes scroll positions from it without measuring. A press goes back through onSelect
 * with the whole option, so the caller decides whether it is a choice or a step to a further
 * level. No selection is held here: the marking changes only when selectedId does.
 */
import { Pressable, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { currentItemProps } from "@/ui/kit/controls/selection-props";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { PickerRows } from "./picker-rows";

export interface PickerOption {
  readonly id: string;
  readonly label: string;
  readonly detail: string;
  readonly icon?: IconName;
  /**
   * Only adds "只读" to the detail and the spoken label; the row can still be pressed.
   */
  readonly readOnly?: boolean;
  /** Opens a further level instead of choosing. */
  readonly drillDown?: boolean;
}

interface PickerOptionListProps {
  readonly options: readonly PickerOption[];
  /** The default icon of the options. */
  readonly icon: IconName;
  /**
   * Null, or an id that no option has, marks no row and leaves the list at its top, because the
   * index passed on is then -1.
   */
  readonly selectedId: string | null;
  readonly emptyText?: string | undefined;
  readonly onSelect: (option: PickerOption) => void;
}

/** Opens scrolled to the selected option: an author may have hundreds of works. */
export function PickerOptionList({
  options,
  icon,
  selectedId,
  emptyText,
  onSelect,
}: PickerOptionListProps) {
  const styles = useStyles();
  const rowHeight = useRowHeight();
  // This return has to stay below the hooks, since React needs the same hook calls on every
  // render. Without emptyText, an empty list falls through and renders no rows.
  if (options.length === 0 && emptyText) return <Text style={styles.empty}>{emptyText}</Text>;
  return (
    <PickerRows
      rows={options}
      rowHeight={rowHeight}
      chosenIndex={options.findIndex(({ id }) => id === selectedId)}
      keyOf={({ id }) => id}
      renderRow={(option) => (
        <OptionRow
          option={option}
          icon={option.icon ?? icon}
          selected={option.id === selectedId}
          onPress={() => onSelect(option)}
        />
      )}
    />
  );
}

/**
 * The text lines grow with the system's font scale, the padding doesn't. At a scale of 2 the texts
 * alone take (18 + 14) * 2 = 64, so the row outgrows the minimum of 62. The result must match the
 * rendered height, or the list's computed offsets drift further with each row.
 */
function useRowHeight(): number {
  const { fontScale } = useWindowDimensions();
  const texts = LABEL_LINE_HEIGHT + DETAIL_LINE_HEIGHT;
  return Math.max(MINIMUM_ROW_HEIGHT, Math.ceil(texts * fontScale) + 2 * spacing.xs);
}

/**
 * Also the minHeight of the row style, so that short rows are really as high as the list assumes.
 */
const MINIMUM_ROW_HEIGHT = 62;
/**
 * Both line heights feed the text styles as well as useRowHeight; change them here rather than in
 * the styles, or the two disagree.
 */
const LABEL_LINE_HEIGHT = 18;
const DETAIL_LINE_HEIGHT = 14;

interface OptionRowProps {
  readonly option: PickerOption;
  readonly icon: IconName;
  readonly selected: boolean;
  readonly onPress: () => void;
}

/**
 * A drill-down option is a button marked as the current item, because a press opens a level; any
 * other option is a radio with a checked state. The spoken label drops empty parts, so an option
 * without a detail gets no stray comma. A selected drill-down row keeps its chevron and shows no
 * check mark.
 */
function OptionRow({ option, icon, selected, onPress }: OptionRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const { label, detail, readOnly, drillDown } = option;
  return (
    <Pressable
      {...(drillDown
        ? { role: "button", ...currentItemProps(selected), accessibilityHint: "轻点两下查看下一级" }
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
    empty: { ...typography.caption, color: colors.muted, padding: spacing.xxl },
    row: {
      minHeight: MINIMUM_ROW_HEIGHT,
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
    label: {
      ...typography.heading,
      fontSize: 12,
      lineHeight: LABEL_LINE_HEIGHT,
      color: colors.ink,
    },
    detail: {
      ...typography.caption,
      fontSize: 10,
      lineHeight: DETAIL_LINE_HEIGHT,
      color: colors.muted,
    },
  }),
);
