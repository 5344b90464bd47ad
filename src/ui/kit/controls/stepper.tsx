/*
 * Draws a whole number between two buttons that lower and raise it by one. It keeps no copy of the
 * number: a press reports the next value through `onChange`, and the display moves once the caller
 * passes a new `range`. The same two step objects go to the `Adjustable` around the row and to the
 * visible buttons, so both get the same labels, limits and handlers.
 */
import { Platform, Pressable, StyleSheet, Text } from "react-native";
import { control, radii, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { Adjustable, type AdjustableProps, type AdjustableStep } from "./adjustable";

interface StepperProps extends Pick<AdjustableProps, "label" | "range"> {
  readonly decrementLabel: string;
  readonly incrementLabel: string;
  /** The least room for the value, so that the buttons stay in place. */
  readonly valueWidth: number;
  /**
   * Blocks both buttons without greying them, unlike `disabled`.
   */
  readonly busy?: boolean;
  readonly disabled?: boolean;
  readonly onChange: (value: number) => void;
}

/** A whole number between a "−" and a "+". */
export function Stepper({
  label,
  range,
  decrementLabel,
  incrementLabel,
  valueWidth,
  busy = false,
  disabled = false,
  onChange,
}: StepperProps) {
  const styles = useStyles();
  // Each step carries its own limit: with `min` 1 and `now` 1 only the minus is disabled, and the
  // plus still reports 2. `busy` is left out on purpose of `disabled` here, because the buttons
  // turn grey by this flag.
  const decrement = {
    label: decrementLabel,
    disabled: disabled || range.now <= range.min,
    onPress: () => onChange(range.now - 1),
  };
  const increment = {
    label: incrementLabel,
    disabled: disabled || range.now >= range.max,
    // Not clamped: for whole numbers the check above is enough, as `now` 4 with `max` 5 reports 5
    // and the next render disables the step.
    onPress: () => onChange(range.now + 1),
  };
  return (
    <Adjustable
      label={label}
      range={range}
      busy={busy}
      disabled={disabled || busy}
      decrement={decrement}
      increment={increment}
      style={styles.stepper}
    >
      <StepButton sign="−" busy={busy} step={decrement} />
      <Text style={[styles.value, { minWidth: valueWidth }]}>{range.text ?? range.now}</Text>
      <StepButton sign="+" busy={busy} step={increment} />
    </Adjustable>
  );
}

interface StepButtonProps {
  readonly sign: string;
  readonly busy: boolean;
  readonly step: AdjustableStep;
}

function StepButton({ sign, busy, step }: StepButtonProps) {
  const styles = useStyles();
  // Presses stop in both cases, but the styles below look at `step.disabled` alone, so the buttons
  // don't flicker grey while busy.
  const inert = step.disabled || busy;
  return (
    <Pressable
      role="button"
      aria-label={step.label}
      aria-busy={busy}
      disabled={inert}
      tabIndex={Platform.OS === "web" ? -1 : 0} // a keyboard uses the arrow keys instead
      onPress={step.onPress}
      style={({ pressed }) => [
        styles.button,
        step.disabled && styles.buttonDisabled,
        pressed && !inert && styles.buttonPressed,
      ]}
    >
      <Text style={[styles.sign, step.disabled && styles.signDisabled]}>{sign}</Text>
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    stepper: {
      flexDirection: "row",
      alignItems: "center",
      overflow: "hidden",
      borderRadius: radii.sm,
    },
    value: {
      ...typography.body,
      color: colors.ink,
      fontVariant: ["tabular-nums"],
      textAlign: "center",
    },
    button: {
      width: control.minimumTouchTarget,
      minHeight: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
    },
    buttonDisabled: { backgroundColor: colors.surfaceSelected },
    buttonPressed: { backgroundColor: colors.surfaceHover },
    sign: { fontSize: 18, lineHeight: 22, color: colors.ink },
    signDisabled: { color: colors.faint },
  }),
);
