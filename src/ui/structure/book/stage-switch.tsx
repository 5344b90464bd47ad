/*
 * A switch for one plot stage whose accessibility label names what a press will do, not the
 * current state: an enabled stage is announced with "关闭" before its title.
 */
import type { BookPlotStage } from "@/domain/books/manifest";
import { SwitchRow } from "@/ui/kit/controls/switch-row";

interface StageSwitchProps {
  readonly stage: BookPlotStage;
  readonly disabled: boolean;
  readonly onChange: (enabled: boolean) => void;
}

export function StageSwitch({ stage: { title, enabled }, disabled, onChange }: StageSwitchProps) {
  return (
    <SwitchRow
      neutral
      accessibilityLabel={`${enabled ? "关闭" : "启用"}${title}`}
      value={enabled}
      disabled={disabled}
      onChange={onChange}
    />
  );
}
