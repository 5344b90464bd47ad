/*
 * Draws the content of a select's popover: a title with a close button, the options as a radio
 * group and an optional action at the end. It keeps no state; the chosen value comes in, and
 * presses go out through `onChoose`, `onClose` and the footer's `onPress`. Closing after a choice
 * is left to the caller. Short lists are drawn whole and rely on the scrolling around them, while
 * long ones bring their own.
 */
import { FlatList, Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface FormSelectOption {
  /**
   * Must be unique in a list: it is the React key, and every option that equals the chosen value
   * is shown as checked.
   */
  readonly value: string;
  readonly label: string;
  readonly description?: string | undefined;
  /** Listed, but not selectable. */
  readonly disabled?: boolean | undefined;
}

interface FormSelectListProps {
  readonly title: string;
  readonly value: string;
  readonly options: readonly FormSelectOption[];
  /** The larger type of settings rows. */
  readonly large: boolean;
  /**
   * Makes options and footer ignore presses; the close button keeps working.
   */
  readonly busy: boolean;
  /**
   * Also called when the option that is already chosen is pressed.
   */
  readonly onChoose: (value: string) => void;
  readonly onClose: () => void;
  readonly footer: { readonly label: string; readonly onPress: () => void } | null;
}

/** A longer list scrolls by itself and draws only the rows in sight: a library may have 4,096. */
export const MOST_OPTIONS_DRAWN_AT_ONCE = 100;

/**
 * The caller must switch off its own scrolling above `MOST_OPTIONS_DRAWN_AT_ONCE`. Inside a scroll
 * view of the same direction the `FlatList` would lose its bounded height and draw far more rows
 * than are in sight.
 */
export function FormSelectList(list: FormSelectListProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Shared by both branches below, so rows look and behave the same in short and long lists. The
  // `key` serves the plain `map`; the `FlatList` takes its keys from `keyExtractor`.
  const renderOption = (option: FormSelectOption) => (
    <OptionRow
      key={option.value}
      option={option}
      selected={option.value === list.value}
      large={list.large}
      busy={list.busy}
      onPress={() => list.onChoose(option.value)}
    />
  );
  // With 100 options everything here is drawn at once, and header and footer scroll along if the
  // caller wraps them. From 101 on only the options scroll, between a fixed header and footer.
  // `windowSize` counts in heights of the visible list: 5 keeps about two above and two below it.
  return (
    <>
      <View style={styles.header}>
        <Text role="heading" style={styles.title}>
          {list.title}
        </Text>
        <Pressable
          role="button"
          aria-label="关闭"
          hitSlop={8}
          onPress={list.onClose}
          style={styles.close}
        >
          <AppIcon name="close" size={20} color={colors.muted} />
        </Pressable>
      </View>
      {list.options.length <= MOST_OPTIONS_DRAWN_AT_ONCE ? (
        <View role="radiogroup">{list.options.map(renderOption)}</View>
      ) : (
        <FlatList
          role="radiogroup"
          data={list.options}
          keyExtractor={({ value }) => value}
          renderItem={({ item }) => renderOption(item)}
          keyboardShouldPersistTaps="handled"
          initialNumToRender={20}
          windowSize={5}
        />
      )}
      {list.footer && (
        <Pressable
          role="button"
          aria-label={list.footer.label}
          disabled={list.busy}
          onPress={list.footer.onPress}
          style={({ pressed }) => [styles.row, styles.footer, pressed && styles.pressed]}
        >
          <Text style={styles.label}>{list.footer.label}</Text>
        </Pressable>
      )}
    </>
  );
}

interface OptionRowProps {
  readonly option: FormSelectOption;
  readonly selected: boolean;
  readonly large: boolean;
  readonly busy: boolean;
  readonly onPress: () => void;
}

/**
 * A row is inert for two reasons that look different: a disabled option is grey and tagged, while
 * a busy list keeps its normal look.
 */
function OptionRow({ option, selected, large, busy, onPress }: OptionRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Turns a missing flag into false.
  const disabled = option.disabled === true;
  const inert = disabled || busy;
  // The label replaces the row's text for a screen reader, so it has to repeat the tag of a
  // disabled option. In the style array later entries win: a chosen option that is disabled gets
  // the disabled background, but keeps its check mark.
  return (
    <Pressable
      role="radio"
      aria-label={disabled ? `${option.label}，暂未支持` : option.label}
      aria-checked={selected}
      aria-busy={busy}
      disabled={inert}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        selected && styles.selected,
        disabled && styles.disabled,
        pressed && !inert && styles.pressed,
      ]}
    >
      <View style={styles.texts}>
        <View style={styles.labelLine}>
          <Text style={[large ? styles.largeLabel : styles.label, disabled && styles.disabledText]}>
            {option.label}
          </Text>
          {disabled && <Text style={styles.tag}>暂未支持</Text>}
        </View>
        {option.description !== undefined && (
          <Text style={[styles.description, disabled && styles.disabledText]}>
            {option.description}
          </Text>
        )}
      </View>
      {selected && <AppIcon name="check" size={18} color={colors.primary} />}
    </Pressable>
  );
}

/**
 * `label` serves both the small options and the footer. It may shrink, as may `largeLabel`, so
 * that a long name wraps and leaves room for the tag.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    header: {
      minHeight: 48,
      flexDirection: "row",
      alignItems: "center",
      paddingLeft: spacing.lg,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    title: { ...typography.heading, fontSize: 14, flex: 1, color: colors.ink },
    close: {
      width: control.minimumTouchTarget,
      height: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
    },
    row: {
      minHeight: 56,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xs,
    },
    selected: { backgroundColor: colors.primarySoft },
    disabled: { backgroundColor: colors.surfaceMuted },
    pressed: { backgroundColor: colors.surfaceHover },
    texts: { flex: 1, minWidth: 0 },
    labelLine: { flexDirection: "row", alignItems: "baseline", gap: spacing.xs },
    label: { ...typography.caption, color: colors.ink, flexShrink: 1 },
    largeLabel: { ...typography.body, color: colors.ink, flexShrink: 1 },
    tag: { ...typography.caption, fontSize: 10, color: colors.faint },
    description: { ...typography.caption, fontSize: 10, color: colors.muted },
    disabledText: { color: colors.faint },
    footer: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.borderSoft },
  }),
);
