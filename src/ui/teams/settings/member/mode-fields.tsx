/*
 * Two fields of a member's form, one for the agent mode and one for web search. Each takes its
 * options from a list of modes and a table of labels, and hands them to SegmentedField with the
 * current value. Neither keeps state, so a choice lasts only if the parent stores it and passes it
 * back as value.
 */
import { View } from "react-native";
import { type SubagentWebSearchMode, SubagentWebSearchModeSchema } from "@/domain/teams/members";
import { TeamHeading } from "@/ui/teams/settings/heading";
import { useTeamStyles } from "@/ui/teams/settings/styles";
import {
  SUBAGENT_AGENT_MODE_LABELS,
  SUBAGENT_AGENT_MODES,
  SUBAGENT_WEB_SEARCH_LABELS,
  type SubagentAgentMode,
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

/**
 * The modes come from the schema itself, so one added there appears here too and needs its own
 * entry in the label table.
 */
const WEB_SEARCH_OPTIONS = SubagentWebSearchModeSchema.options.map((value) => ({
  value,
  label: SUBAGENT_WEB_SEARCH_LABELS[value],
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

/**
 * The names shift on the way down: disabled means a busy editor and is passed as busy, while
 * unavailable is what reaches the control as disabled.
 */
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
      <SegmentedField
        label="联网配置"
        options={WEB_SEARCH_OPTIONS}
        value={value}
        disabled={unavailable}
        busy={disabled}
        onChange={onChange}
      />
    </View>
  );
}
