/*
 * Lets the author choose between the main agent's model and an own one, and in the second case
 * also the model, its thinking level and its temperature. MemberModelField shows the mode switch
 * and, for "custom", passes all its props on to OwnModelSelects. Each edit runs through a helper
 * that returns a changed copy of value, and that copy goes to onChange. No state is kept here, so
 * the selects show whatever value holds at each render.
 */
import { Text, View } from "react-native";
import { thinkingLabel } from "@/domain/models/options";
import { type CustomModelConfig, isSelectableModel } from "@/domain/models/settings";
import type { ModelChoice } from "@/domain/teams/model-choice";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { FormSelect } from "@/ui/kit/forms/select";
import { TeamHeading } from "@/ui/teams/settings/heading";
import { useTeamStyles } from "@/ui/teams/settings/styles";
import { scoped } from "./labels";
import {
  thinkingChoices,
  withModel,
  withModelMode,
  withTemperature,
  withThinkingLevel,
} from "./model-changes";

/**
 * Choice stays the caller's own type, so a member comes back as a whole member with its other
 * fields, not cut down to the model settings.
 */
interface MemberModelFieldProps<Choice extends ModelChoice> {
  readonly title?: string;
  /** Begins every accessibility label. */
  readonly scope?: string;
  /** A member or an evaluator. */
  readonly value: Choice;
  readonly models: readonly CustomModelConfig[];
  readonly disabled: boolean;
  readonly onChange: (value: Choice) => void;
}

const MODES = [
  { value: "inherit", label: "跟随主智能体" },
  { value: "custom", label: "独立配置" },
] as const;

export function MemberModelField<Choice extends ModelChoice>(props: MemberModelFieldProps<Choice>) {
  const { title = "模型设置", scope = "", value, disabled, onChange } = props;
  const styles = useTeamStyles();
  return (
    <View style={styles.field}>
      <TeamHeading title={title} />
      <SegmentedControl
        role="group"
        options={MODES.map((option) => ({
          ...option,
          accessibilityLabel: scoped(scope, option.label),
        }))}
        value={value.modelMode}
        busy={disabled}
        onChange={(mode) => onChange(withModelMode(value, mode))}
      />
      {value.modelMode === "custom" && <OwnModelSelects {...props} />}
    </View>
  );
}

/**
 * A level other than "off" hides the temperature select but leaves the temperature in value, so it
 * shows up again when the author returns to "off".
 */
function OwnModelSelects<Choice extends ModelChoice>({
  scope = "",
  value,
  models,
  disabled,
  onChange,
}: MemberModelFieldProps<Choice>) {
  const styles = useTeamStyles();
  const selectable = models.filter(isSelectableModel);
  // The search covers all models, not just the selectable ones. A chosen model that has stopped
  // being selectable still supplies its levels and temperatures, while the model select shows the
  // text below instead of its name.
  const model = models.find(({ id }) => id === value.modelId);
  // Stands in the select when no selectable model is chosen, and tells an open choice apart from
  // an empty list.
  const noModelText = selectable.length > 0 ? "请选择模型" : "暂无可用模型";
  // The set drops repeated temperatures, which would become options with the same value, and
  // without a model it is simply empty. The select works with text, so [0.1, 0.7, 0.7] turns into
  // "0.1" and "0.7", and Number converts the picked text back.
  const temperatures = [...new Set(model?.temperatureOptions)].map(String);

  function chooseModel(modelId: string): void {
    // The select reports just an id, but withModel needs the whole config for the default level
    // and temperature. An id that isn't selectable changes nothing.
    const chosen = selectable.find(({ id }) => id === modelId);
    if (chosen) onChange(withModel(value, chosen));
  }

  return (
    <>
      <FormSelect
        title="选择模型"
        accessibilityLabel={scoped(scope, "选择模型")}
        value={model && isSelectableModel(model) ? model.id : noModelText}
        options={selectable.map(({ id, label }) => ({ value: id, label }))}
        disabled={selectable.length === 0}
        busy={disabled}
        onChange={chooseModel}
      />
      <View style={styles.row}>
        <View style={[styles.field, styles.half]}>
          <Text style={styles.label}>思考等级</Text>
          <FormSelect
            title="思考等级"
            accessibilityLabel={scoped(scope, "选择思考等级")}
            value={value.thinkingLevel ?? "off"}
            options={thinkingChoices(model).map((level) => ({
              value: level,
              label: level === "off" ? "关闭" : thinkingLabel(level),
            }))}
            disabled={!model}
            busy={disabled}
            onChange={(level) => onChange(withThinkingLevel(value, level))}
          />
        </View>
        {value.thinkingLevel === "off" && (
          <View style={[styles.field, styles.half]}>
            <Text style={styles.label}>温度</Text>
            <FormSelect
              title="温度"
              accessibilityLabel={scoped(scope, "选择温度")}
              value={String(value.temperature ?? "请选择温度")}
              options={temperatures.map((text) => ({ value: text, label: text }))}
              disabled={!model}
              busy={disabled}
              onChange={(text) => onChange(withTemperature(value, Number(text)))}
            />
          </View>
        )}
      </View>
    </>
  );
}
