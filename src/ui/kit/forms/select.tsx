/*
 * Shows the chosen option in a pressable field or settings row and opens the list of options in a
 * popover beside it. Only the open flag is kept here; the value belongs to the caller, so a choice
 * shows up after `onChange` has led to a new `value`. The field's ref ties the two parts together,
 * as the popover measures that view to find its place.
 */
import { useId, useRef, useState } from "react";
import { Pressable, StyleSheet, Text, type View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { FormPopover } from "./popover";
import { FormSelectList, type FormSelectOption, MOST_OPTIONS_DRAWN_AT_ONCE } from "./select-list";

export interface FormSelectProps {
  /** Displayed as is when no option matches, so it can be a prompt such as "请选择模型". */
  readonly value: string;
  /**
   * If two options share a value, the field shows the label of the first.
   */
  readonly options: readonly FormSelectOption[];
  readonly onChange: (value: string) => void;
  readonly title: string;
  readonly accessibilityLabel: string;
  /** Gives the field the look of a settings row. */
  readonly rowLabel?: string | undefined;
  readonly disabled?: boolean;
  /**
   * Stops the field from opening and passes on to an open list, which stays open with its options
   * inert.
   */
  readonly busy?: boolean;
  /** An action after the options; shown with `onFooterPress`. */
  readonly footerLabel?: string | undefined;
  /**
   * The footer needs this and `footerLabel`; with only one of them it is left out.
   */
  readonly onFooterPress?: (() => void) | undefined;
}

export function FormSelect({
  value,
  options,
  onChange,
  title,
  accessibilityLabel,
  rowLabel,
  disabled = false,
  busy = false,
  footerLabel,
  onFooterPress,
}: FormSelectProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const valueId = useId();
  // The field stays mounted while the list is open, so the popover can measure it again when the
  // layout changes.
  const fieldRef = useRef<View>(null);
  const [expanded, setExpanded] = useState(false);
  const close = () => setExpanded(false);

  // An empty `rowLabel` still counts as a row. The row look also picks the larger type in the list
  // and lets a long value wrap, where the field cuts it to one line.
  const isRow = rowLabel !== undefined;
  const inert = disabled || busy;
  // With an option of value "b" and label "Beta", "b" shows "Beta"; a value that no option has,
  // such as a prompt, shows itself.
  const shownValue = options.find((option) => option.value === value)?.label ?? value;

  // The popover is mounted only while expanded, so each opening measures and places it afresh. Its
  // `scrollable` uses the same limit as the list: at 100 options the popover scrolls, at 101 the
  // list does, and never both.
  return (
    <>
      <Pressable
        ref={fieldRef}
        role="button"
        aria-label={accessibilityLabel}
        accessibilityValue={{ text: shownValue }}
        aria-describedby={valueId} // in a browser a button has no value
        aria-expanded={expanded}
        aria-busy={busy}
        disabled={inert}
        onPress={() => setExpanded(true)}
        style={({ pressed }) => [
          isRow ? styles.row : styles.field,
          disabled && styles.disabled,
          pressed && !inert && styles.pressed,
        ]}
      >
        {isRow && <Text style={styles.rowLabel}>{rowLabel}</Text>}
        <Text
          id={valueId}
          {...(!isRow && { numberOfLines: 1 })}
          style={[isRow ? styles.rowValue : styles.fieldValue, disabled && styles.disabledText]}
        >
          {shownValue}
        </Text>
        <AppIcon
          name={isRow ? "chevron-right" : "chevron-down"}
          size={16}
          color={disabled ? colors.faint : colors.muted}
        />
      </Pressable>
      {expanded && (
        <FormPopover
          anchorRef={fieldRef}
          label={title}
          closeLabel={`关闭${title}`}
          scrollable={options.length <= MOST_OPTIONS_DRAWN_AT_ONCE}
          onClose={close}
        >
          <FormSelectList
            title={title}
            value={value}
            options={options}
            large={isRow}
            busy={busy}
            onClose={close}
            onChoose={(chosen) => {
              // Runs before closing, so the list stays open if this throws. A promise it may
              // return is not awaited: the list closes at once.
              onChange(chosen);
              close();
            }}
            footer={
              footerLabel !== undefined && onFooterPress
                ? {
                    label: footerLabel,
                    // Closes first, the other way round than a choice, so the list goes away even
                    // if the action throws.
                    onPress: () => {
                      close();
                      onFooterPress();
                    },
                  }
                : null
            }
          />
        </FormPopover>
      )}
    </>
  );
}

/**
 * `disabled` and `pressed` are laid over either base style. The border colour in `disabled` shows
 * only on the field, as `row` sets no border width.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    field: {
      minHeight: control.inputHeight,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xs,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.sm,
      backgroundColor: colors.canvas,
    },
    fieldValue: { ...typography.caption, flex: 1, color: colors.ink },
    row: {
      minHeight: 56,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xs,
      backgroundColor: colors.surface,
    },
    rowLabel: { ...typography.body, flexShrink: 1, color: colors.ink },
    rowValue: {
      ...typography.body,
      flexGrow: 1,
      flexShrink: 1,
      color: colors.muted,
      textAlign: "right",
    },
    disabled: { borderColor: colors.borderSoft, backgroundColor: colors.surfaceSelected },
    disabledText: { color: colors.faint },
    pressed: { backgroundColor: colors.surfaceHover },
  }),
);
