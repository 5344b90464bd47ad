import { View } from "react-native";
import { type SubagentWebSearchMode, SubagentWebSearchModeSchema } from "@/domain/teams/members";
import { AppButton } from "@/ui/kit/controls/app-button";
import { TeamHeading } from "@/ui/teams/settings/heading";
import { useTeamStyles } from "@/ui/teams/settings/styles";
import {
  SUBAGENT_AGENT_MODE_LABELS,
  SUBAGENT_AGENT_MODES,
  SUBAGENT_WEB_SEARCH_LABELS,
  type SubagentAgentMode,
  scoped,
} from "./labels";
import { SegmentedField } from "./segmented-field";

interface ModeFieldProps<Mode> {
  readonly value: Mode;
  /** The editor is busy. */
  readonly disabled: boolean;
  readonly onChange: (mode: Mode) => void;
}

const AGENT_MODE_OPTIONS = SUBAGENT_AGENT_MODES.map((value) => ({
  value,
  label: SUBAGENT_AGENT_MODE_LABELS[value],
}));

export function MemberModeField({ value, disabled, onChange }: ModeFieldProps<SubagentAgentMode>) {
  const styles = useTeamStyles();
  return (
    <View style={styles.field}>
      <TeamHeading title="运行模式" />
      <SegmentedField
        label="子智能体运行模式"
        options={AGENT_MODE_OPTIONS}
        value={value}
        busy={disabled}
        onChange={onChange}
      />
    </View>
  );
}

export function MemberWebSearchField({
  value,
  disabled,
  unavailable = false,
  onChange,
}: ModeFieldProps<SubagentWebSearchMode> & { readonly unavailable?: boolean }) {
  const styles = useTeamStyles();
  return (
    <View style={styles.field}>
      <TeamHeading title="联网配置" />
      <View role="radiogroup" aria-label="联网配置" aria-disabled={unavailable} style={styles.row}>
        {SubagentWebSearchModeSchema.options.map((mode) => (
          <AppButton
            key={mode}
            label={SUBAGENT_WEB_SEARCH_LABELS[mode]}
            accessibilityLabel={scoped("联网配置", SUBAGENT_WEB_SEARCH_LABELS[mode])}
            tone={mode === value ? "secondary" : "ghost"}
            selected={mode === value}
            busy={disabled}
            disabled={unavailable}
            onPress={() => onChange(mode)}
          />
        ))}
      </View>
    </View>
  );
}
