/*
 * Draws a row or column of options of which one is chosen. The choice belongs to the caller: a
 * press reports the new value through `onChange`, and the mark moves once that value comes back as
 * `value`. The `role` decides what a screen reader is told about the group and its options, while
 * `compact`, `column` and `ticked` change the look alone.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AppIcon } from "./app-icon";
import { toggleButtonProps } from "./selection-props";
import { TouchMargin } from "./touch-margin";

export interface Segment<Value> {
  /**
   * Must differ between options, because it also serves as the React key. As a key, undefined
   * turns into the string "undefined".
   */
  readonly value: Value;
  readonly label: string;
  /**
   * Replaces the label for a screen reader, for instance where the visible one is very short.
   */
  readonly accessibilityLabel?: string;
}

interface SegmentedControlProps<Value> {
  readonly label?: string;
  readonly options: readonly Segment<Value>[];
  /**
   * Matched with `===`. If it equals no option's value, nothing is marked and every option can be
   * pressed.
   */
  readonly value: Value;
  readonly onChange: (value: Value) => void;
  /** What a screen reader hears: one choice of several, pages to switch between, or plain buttons. */
  readonly role?: keyof typeof SEGMENT_ROLES;
  /** The smaller look for a toolbar. */
  readonly compact?: boolean;
  /** One below the other. */
  readonly column?: boolean;
  /** Also marks the chosen one with a tick. */
  readonly ticked?: boolean;
  /**
   * Makes the labels faint, and in the compact look also gives the segments a background.
   */
  readonly disabled?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
}

/**
 * Maps the role of the group to that of its options. The state attribute has to fit as well: a
 * radio is checked, a tab is selected, and a plain button gets what `toggleButtonProps` returns.
 */
const SEGMENT_ROLES = { radiogroup: "radio", tablist: "tab", group: "button" } as const;
/**
 * Only the compact look needs it, being lower; a regular segment already has the height of a touch
 * target.
 */
const COMPACT_TOUCH_MARGIN = 6;

/** A choice between two to four options that are all in view. Pressing the chosen one does nothing. */
export function SegmentedControl<Value extends string | undefined>({
  label,
  options,
  value,
  onChange,
  role = "radiogroup",
  compact = false,
  column = false,
  ticked = false,
  disabled = false,
  busy = false,
}: SegmentedControlProps<Value>) {
  const { colors } = useTheme();
  const styles = useStyles();
  const inert = disabled || busy;
  // A busy control is announced as disabled too, since it ignores presses, but only `disabled`
  // makes it look so.
  return (
    <View
      role={role}
      aria-label={label}
      aria-disabled={inert}
      aria-busy={busy}
      style={[compact ? styles.bar : styles.track, column && styles.column]}
    >
      {options.map((option) => {
        const isChosen = option.value === value;
        // The regular look marks the whole segment, the compact one draws a pill behind the text.
        // Segments share the width equally in a regular row only; in a column, `flex: 1` would act
        // on their height. The tick's slot is rendered for every option and filled for the chosen
        // one, so labels stay put when the choice changes. A line count of 0 means no limit, so
        // regular labels may wrap while compact ones are cut off.
        return (
          <Pressable
            key={String(option.value)}
            role={SEGMENT_ROLES[role]}
            aria-label={option.accessibilityLabel ?? option.label}
            aria-busy={busy}
            {...(role === "radiogroup" && { "aria-checked": isChosen })}
            {...(role === "tablist" && { "aria-selected": isChosen })}
            {...(role === "group" && toggleButtonProps(isChosen))}
            disabled={inert}
            hitSlop={compact ? COMPACT_TOUCH_MARGIN : 0}
            onPress={() => {
              // The chosen segment stays pressable, so the check is made here: with "a" chosen,
              // pressing "a" does nothing and pressing "b" calls `onChange("b")`.
              if (!isChosen) onChange(option.value);
            }}
            style={({ pressed }) => [
              compact ? styles.barSegment : styles.segment,
              !column && !compact && styles.share,
              ticked && styles.withTick,
              !compact && isChosen && styles.chosen,
              compact && disabled && styles.barDisabled,
              pressed && !isChosen && !inert && styles.pressed,
            ]}
          >
            {compact && <TouchMargin by={COMPACT_TOUCH_MARGIN} />}
            {ticked && (
              <View style={styles.tick}>
                {isChosen && <AppIcon name="check" size={16} color={colors.ink} />}
              </View>
            )}
            <View style={[styles.text, compact && isChosen && styles.pill]}>
              <Text
                numberOfLines={compact ? 1 : 0}
                style={[styles.label, isChosen && styles.chosenLabel, disabled && styles.faint]}
              >
                {option.label}
              </Text>
            </View>
          </Pressable>
        );
      })}
    </View>
  );
}

/**
 * `segment` has a transparent border from the start, so that `chosen` can colour it without
 * changing the size. The pill's negative margin takes back part of its padding, so it needs less
 * extra width around the text. `share` sets `minWidth: 0` to let segments become narrower than
 * their labels, which then wrap. `bar` and `barSegment` stand in for `track` and `segment` in the
 * compact look and are not laid over them, so a change to one pair does not reach the other.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    track: {
      flexDirection: "row",
      padding: 2,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    column: { flexDirection: "column" },
    segment: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "center",
      gap: spacing.xxs,
      paddingHorizontal: spacing.xxs,
      borderWidth: 1,
      borderColor: "transparent",
      borderRadius: radii.sm,
    },
    share: { flex: 1, minWidth: 0 },
    chosen: { borderColor: colors.border, backgroundColor: colors.raised },
    pressed: { backgroundColor: colors.surfaceHover },
    tick: { width: 16 },
    withTick: { paddingRight: spacing.lg }, // so that the label, not the label with its tick, looks centred
    text: { flexShrink: 1 },
    label: { ...typography.caption, textAlign: "center", color: colors.muted },
    chosenLabel: { fontWeight: "600", color: colors.ink },
    faint: { color: colors.faint },

    bar: { flexDirection: "row" },
    barSegment: {
      minHeight: control.iconButton,
      minWidth: 40,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.xs,
    },
    barDisabled: { backgroundColor: colors.surfaceSelected },
    pill: {
      marginHorizontal: -spacing.xxs,
      paddingHorizontal: spacing.xs,
      paddingVertical: 3,
      borderRadius: radii.xs,
      backgroundColor: colors.surfaceMuted,
    },
  }),
);
