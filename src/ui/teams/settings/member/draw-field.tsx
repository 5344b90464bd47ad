/*
 * Edits the draw settings of a member: the switch, how many results to draw, how one is selected,
 * and the evaluator that is offered for automatic selection. None of the parts keeps a draft. Each
 * control builds a complete new settings object with a helper from `draw-changes` and sends it up
 * through `onChange`, and the next render shows what the owner passes back. Fields appear only
 * where they apply, but hiding them does not delete their values.
 */
import { Text, View } from "react-native";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  SUBAGENT_DRAW_EVALUATOR_PROMPT_MAX_LENGTH,
  type SubagentDrawSettings,
} from "@/domain/teams/draw-settings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { TeamEnableToggle } from "@/ui/teams/settings/enable-toggle";
import { TeamHeading } from "@/ui/teams/settings/heading";
import { useTeamStyles } from "@/ui/teams/settings/styles";
import {
  drawSwitchOn,
  evaluatorPromptCustomized,
  evaluatorPromptText,
  withDefaultEvaluatorPrompt,
  withDrawCount,
  withDrawCountMode,
  withDrawEnabled,
  withDrawSelection,
  withEvaluator,
  withEvaluatorPrompt,
} from "./draw-changes";
import { DrawCountStepper } from "./draw-count-stepper";
import { DRAW_COPY, type SubagentAgentMode } from "./labels";
import { MemberModelField } from "./model-field";
import { SegmentedField } from "./segmented-field";

/**
 * For the fields below the switch, which need settings to exist; `MemberDrawField` renders them
 * only then.
 */
interface DrawFieldsProps {
  readonly draw: SubagentDrawSettings;
  readonly models: readonly CustomModelConfig[];
  readonly disabled: boolean;
  readonly onChange: (draw: SubagentDrawSettings) => void;
}

/**
 * Here `draw` may be undefined, both coming in and going out: a member that never used drawing has
 * no settings.
 */
interface MemberDrawFieldProps extends Pick<DrawFieldsProps, "models" | "disabled"> {
  readonly agentMode: SubagentAgentMode;
  readonly draw: SubagentDrawSettings | undefined;
  readonly onChange: (draw: SubagentDrawSettings | undefined) => void;
}

const COUNT_MODES = [
  { value: "fixed", label: DRAW_COPY.countFixed },
  { value: "auto", label: DRAW_COPY.countAuto },
] as const;

/**
 * These values are stored as they are in `selection`, unlike the count modes, where "fixed" is
 * stored as a missing field.
 */
const SELECTIONS = [
  { value: "manual", label: DRAW_COPY.manual },
  { value: "auto", label: DRAW_COPY.auto },
] as const;

/** Not for a standard member: each of its runs would change the work. */
export function MemberDrawField({ agentMode, draw, ...fields }: MemberDrawFieldProps) {
  const styles = useTeamStyles();
  // Depends on the agent mode as well as on the settings. A member can keep its settings while the
  // switch shows off, and they show again once its mode allows drawing.
  const isOn = drawSwitchOn(agentMode, draw);
  return (
    <View style={styles.section}>
      <TeamHeading title={DRAW_COPY.mode}>
        <TeamEnableToggle
          label={DRAW_COPY.mode}
          value={isOn}
          disabled={agentMode === "standard"}
          busy={fields.disabled}
          onChange={(enabled) => fields.onChange(withDrawEnabled(draw, enabled))}
        />
      </TeamHeading>
      {agentMode === "standard" && <Text style={styles.text}>仅纯净模式可用</Text>}
      {isOn && draw && <DrawFields {...fields} draw={draw} />}
    </View>
  );
}

/**
 * A missing `countMode` reads as "fixed", so the stepper is hidden for "auto" alone. The evaluator
 * shows only while `selection` is "auto"; going to "manual" and back keeps its model and rules,
 * since `withDrawSelection` changes nothing else.
 */
function DrawFields(props: DrawFieldsProps) {
  const { draw, disabled, onChange } = props;
  const styles = useTeamStyles();
  return (
    <>
      <View style={styles.field}>
        <Text style={styles.label}>{DRAW_COPY.count}</Text>
        <SegmentedField
          label={DRAW_COPY.count}
          options={COUNT_MODES}
          value={draw.countMode ?? "fixed"}
          busy={disabled}
          onChange={(mode) => onChange(withDrawCountMode(draw, mode))}
        />
        {draw.countMode !== "auto" && (
          <DrawCountStepper
            value={draw.count}
            disabled={disabled}
            onChange={(count) => onChange(withDrawCount(draw, count))}
          />
        )}
      </View>
      <View style={styles.field}>
        <Text style={styles.label}>{DRAW_COPY.selection}</Text>
        <SegmentedField
          label={DRAW_COPY.selection}
          options={SELECTIONS}
          value={draw.selection}
          busy={disabled}
          onChange={(selection) => onChange(withDrawSelection(draw, selection))}
        />
      </View>
      {draw.selection === "auto" && <DrawEvaluatorField {...props} />}
    </>
  );
}

/**
 * The value from the model field replaces the whole evaluator, so it has to carry `prompt` along
 * or custom rules would be lost. The restore button shows only while the rules differ from the
 * default.
 */
function DrawEvaluatorField({ draw, models, disabled, onChange }: DrawFieldsProps) {
  const styles = useTeamStyles();
  const confirm = useConfirm();
  // The default text when no rules are stored. The input and the counter both use it, so the
  // default counts towards the length shown, and the first keystroke stores the full text as the
  // member's own rules.
  const rules = evaluatorPromptText(draw);

  // Asks first because the custom text is dropped for good from the draft. The model choice stays,
  // as `withDefaultEvaluatorPrompt` removes the prompt alone.
  async function restoreDefault(): Promise<void> {
    const isConfirmed = await confirm({
      title: "恢复默认评估规则？",
      message: "你写的评估规则会被默认内容替换，不能撤销。",
      confirmLabel: "替换为默认",
      destructive: true,
    });
    // Changes the owner's draft only; the member itself is stored when its form is saved.
    if (isConfirmed) onChange(withDefaultEvaluatorPrompt(draw));
  }

  return (
    <View role="group" aria-label={DRAW_COPY.evaluator} style={[styles.card, styles.cardBody]}>
      <TeamHeading title={DRAW_COPY.evaluator} />
      <MemberModelField
        title="评估助手模型"
        scope="评估助手模型"
        value={draw.evaluator}
        models={models}
        disabled={disabled}
        onChange={(evaluator) => onChange(withEvaluator(draw, evaluator))}
      />
      <View style={styles.headingRow}>
        <Text style={[styles.label, styles.equal]}>{DRAW_COPY.rules}</Text>
        {evaluatorPromptCustomized(draw) && (
          <AppButton
            compact
            label={DRAW_COPY.restoreDefault}
            tone="ghost"
            accessibilityLabel="恢复默认评估规则"
            busy={disabled}
            onPress={() => void restoreDefault()}
          />
        )}
        <Text style={styles.text}>
          {`${rules.length} / ${SUBAGENT_DRAW_EVALUATOR_PROMPT_MAX_LENGTH}`}
        </Text>
      </View>
      <FormTextInput
        multiline
        aria-label={DRAW_COPY.rules}
        spellCheck={false}
        value={rules}
        maxLength={SUBAGENT_DRAW_EVALUATOR_PROMPT_MAX_LENGTH}
        editable={!disabled}
        style={styles.rulesInput}
        onChangeText={(text) => onChange(withEvaluatorPrompt(draw, text))}
      />
    </View>
  );
}
