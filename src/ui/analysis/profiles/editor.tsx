import { useState } from "react";
import { Text, View } from "react-native";
import { isAnalysisBusy } from "@/application/busy-flags";
import { DEFAULT_ANALYSIS_PROFILES } from "@/domain/analysis/defaults";
import type { AnalysisProfile } from "@/domain/analysis/records";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AnalysisDeleteDialog } from "@/ui/analysis/widgets/delete-dialog";
import { AnalysisSheet } from "@/ui/analysis/widgets/sheet";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { copiedProfile, profilesWith } from "./drafts";
import { ProfileFields } from "./fields";

interface ProfileEditorSheetProps {
  readonly initial: AnalysisProfile;
  readonly isNew: boolean;
  readonly disabled: boolean;
  /** The copy is not stored yet. */
  readonly onCopy: (copy: AnalysisProfile) => void;
  /** Also after the preset was saved or deleted. */
  readonly onClose: () => void;
}

export function ProfileEditorSheet({
  initial,
  isNew,
  disabled,
  onCopy,
  onClose,
}: ProfileEditorSheetProps) {
  const styles = useAnalysisStyles();
  const { showSuccess } = useAppToast();
  const profiles = useAppStore((app) => app.shortAnalysisData.profiles);
  const saveProfiles = useAppStore((app) => app.shortAnalysisActions.saveProfiles);
  const busy = useAppStore(isAnalysisBusy);
  const [draft, setDraft] = useState(initial);
  const [confirming, setConfirming] = useState(false);
  const builtIn = DEFAULT_ANALYSIS_PROFILES.find(({ id }) => id === draft.id);
  const others = profiles.filter(({ id }) => id !== draft.id);
  const valid = draft.name.trim() !== "" && draft.systemPrompt.trim() !== "";

  async function saveAndClose(changed: readonly AnalysisProfile[], successText: string) {
    if (!(await saveProfiles(changed))) return;
    showSuccess(successText);
    onClose();
  }

  return (
    <AnalysisSheet
      title={isNew ? "新建预设" : "编辑预设"}
      subtitle={isNew ? undefined : draft.name}
      closeDisabled={busy}
      unsaved={draft !== initial}
      onClose={onClose}
      footer={
        <>
          <Text style={styles.footerText}>
            {valid ? "保存后可在分析预设中勾选使用" : "请填写名称和系统提示词"}
          </Text>
          <AppButton
            label="保存预设"
            loading={busy}
            disabled={disabled || !valid}
            onPress={() => void saveAndClose(profilesWith(profiles, draft), "预设已保存")}
          />
        </>
      }
    >
      <ProfileFields
        draft={draft}
        disabled={disabled}
        onChange={(changes) => setDraft((current) => ({ ...current, ...changes }))}
      />
      {!isNew && (
        <View style={styles.dangerZone}>
          <AppButton
            label="复制为新预设"
            icon="copy"
            tone="secondary"
            disabled={disabled}
            onPress={() => onCopy(copiedProfile(draft))}
          />
          {builtIn && (
            <AppButton
              label="恢复默认内容"
              icon="undo"
              tone="secondary"
              disabled={disabled}
              onPress={() => setDraft(builtIn)}
            />
          )}
          <AppButton
            label="删除预设"
            icon="trash"
            tone="danger"
            disabled={disabled || others.length === 0}
            onPress={() => setConfirming(true)}
          />
        </View>
      )}
      {confirming && (
        <AnalysisDeleteDialog
          title={draft.name}
          description="此操作无法撤销，已有分析结果会保留。"
          pending={busy}
          onCancel={() => setConfirming(false)}
          onConfirm={() => void saveAndClose(others, "预设已删除")}
        />
      )}
    </AnalysisSheet>
  );
}
