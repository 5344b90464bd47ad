/*
 * Draws the controls for how a model is run: a mode select, and below it either thinking levels or
 * three temperatures. No values are kept here. A control hands the current draft and the user's
 * input to one of the draft functions, or spreads a new default level into it, and passes the
 * result to `onChange`. The one refusal, unticking the last level, goes to `onWarning` instead.
 */
import { Pressable, Text, View } from "react-native";
import {
  BUILT_IN_THINKING_LABELS,
  MODEL_MODE_OPTIONS,
  thinkingLabel,
} from "@/domain/models/options";
import { BUILT_IN_REASONING_LEVELS, type BuiltInReasoningLevel } from "@/domain/models/settings";
import { FormSelect } from "@/ui/kit/forms/select";
import { Field, FieldInput, FieldNote } from "@/ui/models/field";
import {
  type DraftFieldsProps,
  offeredLevels,
  setMode,
  toggleThinkingLevel,
  typeCustomThinkingLevel,
  typeTemperature,
} from "./draft";
import { useEditorStyles } from "./styles";

interface ModelParameterFieldsProps extends DraftFieldsProps {
  /**
   * Receives a message for the user when a press can't be carried out.
   */
  readonly onWarning: (message: string) => void;
}

/** Only the current mode's controls are shown; the other mode's values stay in the draft. */
export function ModelParameterFields(fields: ModelParameterFieldsProps) {
  // The select's value is derived from `draft.reasoning`. In the other direction, any choice but
  // "reasoning" is taken as temperature mode.
  const { draft, busy, onChange } = fields;
  return (
    <>
      <Field label="模型模式">
        <FormSelect
          title="模型模式"
          accessibilityLabel="选择模型模式"
          options={MODEL_MODE_OPTIONS}
          value={draft.reasoning ? "reasoning" : "temperature"}
          busy={busy}
          onChange={(mode) => onChange(setMode(draft, mode === "reasoning" ? mode : "temperature"))}
        />
      </Field>
      {draft.reasoning ? <ThinkingFields {...fields} /> : <TemperatureFields {...fields} />}
    </>
  );
}

/**
 * The default select and the chips read the same draft, so a tick or a typed custom level changes
 * the select's options at once. For the text " ultra " the option is the trimmed "ultra", while
 * the input keeps the spaces.
 */
function ThinkingFields({ draft, busy, onChange, onWarning }: ModelParameterFieldsProps) {
  const styles = useEditorStyles();
  // Null means that the level is the last one offered. The draft then stays as it is, so the chip
  // remains ticked and only the warning appears.
  const toggle = (level: BuiltInReasoningLevel) => {
    const toggled = toggleThinkingLevel(draft, level);
    if (toggled === null) onWarning("思考模式至少需要保留一个思考等级。");
    else onChange(toggled);
  };
  return (
    <>
      <Field label="默认思考等级">
        <FormSelect
          title="默认思考等级"
          accessibilityLabel="选择默认思考等级"
          options={offeredLevels(draft).map((value) => ({ value, label: thinkingLabel(value) }))}
          value={draft.defaultThinkingLevel}
          busy={busy}
          onChange={(defaultThinkingLevel) => onChange({ ...draft, defaultThinkingLevel })}
        />
      </Field>
      <Field label="思考等级选项">
        <FieldNote>
          最低（minimal）、较低（low）、标准（medium）、深度（high）、极高（xhigh）、最高（max）。
        </FieldNote>
        <View style={styles.chips}>
          {BUILT_IN_REASONING_LEVELS.map((level) => (
            <LevelChip
              key={level}
              level={level}
              ticked={draft.thinkingLevelOptions.includes(level)}
              busy={busy}
              onPress={() => toggle(level)}
            />
          ))}
        </View>
        <FieldInput
          aria-label="自定义思考等级英文值"
          placeholder="自定义，例如 ultra"
          maxLength={64}
          editable={!busy}
          value={draft.customThinkingLevel}
          onChangeText={(text) => onChange(typeCustomThinkingLevel(draft, text))}
        />
      </Field>
    </>
  );
}

/**
 * A chip has no state of its own: `ticked` comes from the draft, and a press merely asks for a
 * change.
 */
interface LevelChipProps {
  readonly level: BuiltInReasoningLevel;
  readonly ticked: boolean;
  readonly busy: boolean;
  readonly onPress: () => void;
}

/**
 * The visible text is just the label, so the accessible name adds the level's own value, which the
 * note above the chips also mentions.
 */
function LevelChip({ level, ticked, busy, onPress }: LevelChipProps) {
  const styles = useEditorStyles();
  const label = BUILT_IN_THINKING_LABELS[level];
  return (
    <Pressable
      role="checkbox"
      aria-label={`${label}，${level}`}
      aria-checked={ticked}
      disabled={busy}
      hitSlop={2}
      onPress={onPress}
      style={({ pressed }) => [styles.chip, ticked && styles.chipTicked, pressed && styles.pressed]}
    >
      <Text style={[styles.chipLabel, ticked && styles.chipLabelTicked]}>{label}</Text>
    </Pressable>
  );
}

/**
 * `as const` keeps the indexes typed as 0, 1 and 2, which `typeTemperature` requires; a plain
 * number array would not compile. Labels and placeholders count from one, so index 0 is option 1.
 * `inputMode` merely suggests a keypad, and the text goes into the draft unchecked.
 */
function TemperatureFields({ draft, busy, onChange }: DraftFieldsProps) {
  const styles = useEditorStyles();
  return (
    <Field label="温度选项" hint="温度越低越稳定；范围 0–2">
      <View style={styles.row}>
        {([0, 1, 2] as const).map((index) => (
          <View key={index} style={styles.fill}>
            <FieldInput
              aria-label={`温度选项 ${index + 1}`}
              placeholder={String(index + 1)}
              inputMode="decimal"
              editable={!busy}
              value={draft.temperatureOptions[index]}
              onChangeText={(text) => onChange(typeTemperature(draft, index, text))}
            />
          </View>
        ))}
      </View>
    </Field>
  );
}
