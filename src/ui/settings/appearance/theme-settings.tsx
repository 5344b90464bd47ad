/*
 * Offers the three themes as a segmented control that turns into a column when the window is too
 * narrow for its labels.
 */
import { useWindowDimensions } from "react-native";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { SettingsSection } from "@/ui/settings/section";
import { APPEARANCE_LABELS, type Appearance } from "./labels";

interface AppearanceThemeSettingsProps {
  readonly value: Appearance;
  readonly onChange: (theme: Appearance) => void;
}

const THEMES = (["system", "light", "dark"] as const).map((value) => ({
  value,
  label: APPEARANCE_LABELS[value],
}));
const MINIMUM_ROW_WIDTH = 340; // at the normal text size

export function AppearanceThemeSettings({ value, onChange }: AppearanceThemeSettingsProps) {
  // Dividing by the text scale counts larger text as less room: a width of 360 stays a row at
  // scale 1, but at 1.3 it counts as about 277 and becomes a column.
  const { width, fontScale } = useWindowDimensions();
  return (
    <SettingsSection label="主题">
      <SegmentedControl
        ticked
        label="主题"
        column={width / fontScale < MINIMUM_ROW_WIDTH}
        options={THEMES}
        value={value}
        onChange={onChange}
      />
    </SettingsSection>
  );
}
