import { View } from "react-native";
import { DEFAULT_ANALYSIS_PROFILES } from "@/domain/analysis/defaults";
import { ANALYSIS_LENGTH_LIMITS, type AnalysisProfile } from "@/domain/analysis/records";
import { outputLabel } from "@/ui/analysis/selection";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AnalysisField } from "@/ui/analysis/widgets/field";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { SELECTION_MODES } from "./drafts";

interface ProfileFieldsProps {
  readonly draft: AnalysisProfile;
  readonly disabled: boolean;
  readonly onChange: (changes: Partial<AnalysisProfile>) => void;
}

export function ProfileFields({ draft, disabled, onChange }: ProfileFieldsProps) {
  const styles = useAnalysisStyles();
  return (
    <>
      <AnalysisField label="名称">
        <FormTextInput
          aria-label="预设名称"
          placeholder="例如：反转结构"
          maxLength={ANALYSIS_LENGTH_LIMITS.name}
          editable={!disabled}
          value={draft.name}
          onChangeText={(name) => onChange({ name })}
        />
      </AnalysisField>
      <AnalysisField label="使用说明" hint="选填">
        <FormTextInput
          aria-label="预设说明"
          placeholder="一句话说明这个预设拆什么"
          maxLength={ANALYSIS_LENGTH_LIMITS.description}
          editable={!disabled}
          value={draft.description}
          onChangeText={(description) => onChange({ description })}
        />
      </AnalysisField>
      <AnalysisField label="分析范围" hint={SELECTION_MODES[draft.selectionMode].hint}>
        <View role="radiogroup" aria-label="分析范围" style={styles.choiceRow}>
          {(["single", "multiple"] as const).map((selectionMode) => (
            <Choice
              key={selectionMode}
              label={SELECTION_MODES[selectionMode].label}
              selected={draft.selectionMode === selectionMode}
              disabled={disabled}
              onPress={() => onChange({ selectionMode })}
            />
          ))}
        </View>
      </AnalysisField>
      <AnalysisField label="产出归属" hint="决定结果保存到哪类资料库">
        <View role="radiogroup" aria-label="产出归属" style={styles.choiceRow}>
          {DEFAULT_ANALYSIS_PROFILES.map(({ output }) => (
            <Choice
              key={output.kind}
              label={outputLabel(output)}
              selected={draft.output.kind === output.kind}
              disabled={disabled}
              onPress={() => onChange({ output })}
            />
          ))}
        </View>
      </AnalysisField>
      <AnalysisField label="系统提示词">
        <FormTextInput
          multiline
          aria-label="拆书预设系统提示词"
          editable={!disabled}
          value={draft.systemPrompt}
          onChangeText={(systemPrompt) => onChange({ systemPrompt })}
          style={styles.prompt}
        />
      </AnalysisField>
    </>
  );
}

interface ChoiceProps {
  readonly label: string;
  readonly selected: boolean;
  readonly disabled: boolean;
  readonly onPress: () => void;
}

function Choice(props: ChoiceProps) {
  return (
    <AppButton compact tone="secondary" icon={props.selected ? "check" : undefined} {...props} />
  );
}
