import { Platform, Pressable, StyleSheet, Text } from "react-native";
import { APPEARANCE_FONT_SIZE_LIMITS } from "@/domain/preferences/font-choices";
import { control, radii, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { Adjustable, type AdjustableStep } from "./adjustable";

interface FontSizeStepperProps {
  /** The name of the size, for example "对话字号". */
  readonly accessibilityLabel: string;
  readonly value: number;
  readonly onChange: (size: number) => void;
  readonly busy?: boolean;
  readonly disabled?: boolean;
}

export function FontSizeStepper({
  accessibilityLabel,
  value,
  onChange,
  busy = false,
  disabled = false,
}: FontSizeStepperProps) {
  const styles = useStyles();
  const { min, max } = APPEARANCE_FONT_SIZE_LIMITS;
  const decrement = {
    label: `减小${accessibilityLabel}`,
    disabled: disabled || value <= min,
    onPress: () => onChange(value - 1),
  };
  const increment = {
    label: `增大${accessibilityLabel}`,
    disabled: disabled || value >= max,
    onPress: () => onChange(value + 1),
  };
  return (
    <Adjustable
      label={`${accessibilityLabel}，当前 ${value} 像素`}
      range={{ min, max, now: value }}
      busy={busy}
      disabled={disabled || busy}
      decrement={decrement}
      increment={increment}
      style={styles.stepper}
    >
      <StepperButton sign="−" busy={busy} step={decrement} />
      <Text style={styles.value}>{value}</Text>
      <StepperButton sign="+" busy={busy} step={increment} />
    </Adjustable>
  );
}

interface StepperButtonProps {
  readonly sign: string;
  readonly busy: boolean;
  readonly step: AdjustableStep;
}

function StepperButton({ sign, busy, step }: StepperButtonProps) {
  const styles = useStyles();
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
      minWidth: 32,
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
