import { DEFAULT_ANALYSIS_PROFILES } from "@/domain/analysis/defaults";
import { ANALYSIS_LENGTH_LIMITS, type AnalysisProfile } from "@/domain/analysis/records";
import { outputLabel } from "@/ui/analysis/selection";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AnalysisField } from "@/ui/analysis/widgets/field";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { SELECTION_MODES } from "./drafts";

interface ProfileFieldsProps {
  readonly draft: AnalysisProfile;
  readonly disabled: boolean;
  readonly onChange: (changes: Partial<AnalysisProfile>) => void;
}

const SELECTION_OPTIONS = (["single", "multiple"] as const).map((value) => ({
  value,
  label: SELECTION_MODES[value].label,
}));
const OUTPUT_OPTIONS = DEFAULT_ANALYSIS_PROFILES.map(({ output }) => ({
  value: output.kind,
  label: outputLabel(output),
}));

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
        <SegmentedControl
          label="分析范围"
          options={SELECTION_OPTIONS}
          value={draft.selectionMode}
          disabled={disabled}
          onChange={(selectionMode) => onChange({ selectionMode })}
        />
      </AnalysisField>
      <AnalysisField label="产出归属" hint="决定结果保存到哪类资料库">
        <SegmentedControl
          label="产出归属"
          options={OUTPUT_OPTIONS}
          value={draft.output.kind}
          disabled={disabled}
          onChange={(kind) => {
            const profile = DEFAULT_ANALYSIS_PROFILES.find(({ output }) => output.kind === kind);
            if (profile) onChange({ output: profile.output });
          }}
        />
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
