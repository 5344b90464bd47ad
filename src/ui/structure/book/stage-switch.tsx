import { Pressable } from "react-native";
import type { BookPlotStage } from "@/domain/books/manifest";
import { SettingsToggle } from "@/ui/kit/controls/settings-toggle";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { radii } from "@/ui/theme/design-tokens";

interface StageSwitchProps {
  readonly stage: BookPlotStage;
  readonly disabled: boolean;
  readonly onChange: (enabled: boolean) => void;
}

const TOUCH_MARGIN = 10;

/** Always shows what is stored: a refused change leaves it where it was. */
export function StageSwitch({ stage: { title, enabled }, disabled, onChange }: StageSwitchProps) {
  return (
    <Pressable
      role="switch"
      aria-label={`${enabled ? "关闭" : "启用"}${title}`}
      aria-checked={enabled}
      disabled={disabled}
      hitSlop={TOUCH_MARGIN}
      onPress={() => onChange(!enabled)}
      style={{ borderRadius: radii.round }} // rounds the focus ring
    >
      <TouchMargin by={TOUCH_MARGIN} />
      <SettingsToggle neutral value={enabled} />
    </Pressable>
  );
}
