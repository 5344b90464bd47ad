/*
 * Fits the general stepper to font sizes by fixing its limits and wording its labels.
 */
import { APPEARANCE_FONT_SIZE_LIMITS } from "@/domain/preferences/font-choices";
import { Stepper } from "@/ui/kit/controls/stepper";

interface FontSizeStepperProps {
  /** The name of the size, for example "对话字号". */
  readonly accessibilityLabel: string;
  readonly value: number;
  readonly onChange: (size: number) => void;
  readonly busy?: boolean;
  readonly disabled?: boolean;
}

/**
 * With "对话字号" and 16 the label reads "对话字号，当前 16 像素". The remaining props are spread first, so
 * they cannot replace the labels or the range.
 */
export function FontSizeStepper({ accessibilityLabel, value, ...stepper }: FontSizeStepperProps) {
  const { min, max } = APPEARANCE_FONT_SIZE_LIMITS;
  return (
    <Stepper
      {...stepper}
      label={`${accessibilityLabel}，当前 ${value} 像素`}
      decrementLabel={`减小${accessibilityLabel}`}
      incrementLabel={`增大${accessibilityLabel}`}
      range={{ min, max, now: value }}
      valueWidth={32}
    />
  );
}
