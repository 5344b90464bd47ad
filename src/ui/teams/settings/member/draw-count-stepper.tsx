/*
 * Steps the number of draws between the shared minimum and maximum, showing 3 as "3 次"; the owner
 * keeps the value, and `withDrawCount` rounds and clamps what `onChange` reports.
 */
import {
  SUBAGENT_DRAW_MAX_COUNT as max,
  SUBAGENT_DRAW_MIN_COUNT as min,
} from "@/domain/conversation/replies/subagent-events";
import { Stepper } from "@/ui/kit/controls/stepper";
import { DRAW_COPY } from "./labels";

interface DrawCountStepperProps {
  readonly value: number;
  readonly disabled: boolean;
  readonly onChange: (count: number) => void;
}

export function DrawCountStepper({ value, disabled, onChange }: DrawCountStepperProps) {
  return (
    <Stepper
      label={DRAW_COPY.count}
      decrementLabel="减少抽卡次数"
      incrementLabel="增加抽卡次数"
      range={{ min, max, now: value, text: `${value} 次` }}
      valueWidth={48}
      disabled={disabled}
      onChange={onChange}
    />
  );
}
