/*
 * Shows one stored result in a sheet, either rendered for reading or as a form for editing. The
 * local draft decides which: null means reading, with the library footer, and a value means
 * editing, with cancel and save. The record is looked up in the store by id, so the reading view
 * follows what is stored there. Edits stay in the draft until `editResult` reports success, and a
 * result can't be sent to a library while a draft is open.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { isAnalysisSaving } from "@/application/busy-flags";
import {
  ANALYSIS_LENGTH_LIMITS,
  type AnalysisRecord,
  type AnalysisResult,
} from "@/domain/analysis/records";
import { outputLabel } from "@/ui/analysis/selection";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AnalysisField } from "@/ui/analysis/widgets/field";
import { AnalysisSheet } from "@/ui/analysis/widgets/sheet";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";
import { formatAnalysisTime, sourcesLabel } from "./labels";
import { SaveToLibrary } from "./save-to-library";

interface AnalysisResultSheetProps {
  readonly recordId: string;
  readonly disabled: boolean;
  readonly onClose: () => void;
}

export function AnalysisResultSheet({ recordId, disabled, onClose }: AnalysisResultSheetProps) {
  const { showSuccess } = useAppToast();
  const record = useAppStore((app) =>
    app.shortAnalysisData.results.find(({ id }) => id === recordId),
  );
  const editResult = useAppStore((app) => app.shortAnalysisActions.editResult);
  const busy = useAppStore(isAnalysisSaving);
  const dropForm = useDropForm();
  const [draft, setDraft] = useState<AnalysisResult | null>(null);
  // An id without a record renders nothing. This return has to follow the hooks, since the record
  // may appear or go between renders.
  if (!record) return null;

  // `result` is the draft as it was when the button was pressed. Each keystroke makes a new
  // object, so if a letter is typed during the write, the newest draft is no longer `result` and
  // the form stays open with it; otherwise the draft is cleared and the reading view returns.
  async function saveEdits(result: AnalysisResult) {
    // A failed write leaves the draft alone, so the text is still there for another try.
    if (!(await editResult(recordId, result))) return;
    // What was typed during the write stays in the fields.
    setDraft((newest) => (newest === result ? null : newest));
    showSuccess("结果修改已保存");
  }

  // Compared by identity, not by content. The edit button puts `record.result` itself into the
  // draft, so an untouched form can be left without a question; typing a letter and deleting it
  // again still counts as a change.
  const isChanged = draft !== null && draft !== record.result;
  // Shown just while the record is unsaved and no draft is open, so a result that is already in a
  // library can't be edited here.
  const editButton = (
    <AppButton
      compact
      label="编辑"
      icon="edit"
      tone="ghost"
      disabled={disabled}
      onPress={() => setDraft(record.result)}
    />
  );
  // Stays null without a draft, which lets the `??` at the footer fall through to the library
  // choice. A field holding nothing but spaces trims to an empty string and blocks saving.
  const editingFooter = draft && (
    <>
      <AppButton
        label="取消"
        tone="secondary"
        disabled={busy}
        onPress={() => dropForm(isChanged, () => setDraft(null))}
      />
      <AppButton
        label="保存修改"
        loading={busy}
        disabled={disabled || Object.values(draft).some((text) => text.trim() === "")}
        onPress={() => void saveEdits(draft)}
      />
    </>
  );
  return (
    <AnalysisSheet
      title="分析结果"
      subtitle={record.profile.name}
      action={!record.saved && !draft && editButton}
      footer={editingFooter ?? <SaveToLibrary record={record} disabled={disabled} />}
      closeDisabled={busy}
      unsaved={isChanged}
      onClose={onClose}
    >
      {draft ? <ResultFields draft={draft} onChange={setDraft} /> : <ResultView record={record} />}
    </AnalysisSheet>
  );
}

function ResultView({ record }: { readonly record: AnalysisRecord }) {
  const styles = useAnalysisStyles();
  const { profile, result, createdAt } = record;
  const meta = [outputLabel(profile.output), sourcesLabel(record), formatAnalysisTime(createdAt)];
  return (
    <>
      <View style={styles.section}>
        <Text role="heading" style={styles.resultTitle}>
          {result.name}
        </Text>
        <Text style={styles.faintCaption}>{meta.join(" · ")}</Text>
        <Text style={styles.resultDescription}>{result.description}</Text>
      </View>
      <View style={styles.resultBody}>
        <MessageMarkdown content={result.content} />
      </View>
    </>
  );
}

interface ResultFieldsProps {
  readonly draft: AnalysisResult;
  readonly onChange: (draft: AnalysisResult) => void;
}

/**
 * Keeps no state of its own. An edit sends up a whole new draft with one field replaced, and that
 * new object is what marks the form as changed.
 */
function ResultFields({ draft, onChange }: ResultFieldsProps) {
  const styles = useAnalysisStyles();
  return (
    <>
      <AnalysisField label="名称">
        <FormTextInput
          aria-label="结果名称"
          maxLength={ANALYSIS_LENGTH_LIMITS.name}
          value={draft.name}
          onChangeText={(name) => onChange({ ...draft, name })}
        />
      </AnalysisField>
      <AnalysisField label="使用说明">
        <FormTextInput
          aria-label="结果说明"
          maxLength={ANALYSIS_LENGTH_LIMITS.description}
          value={draft.description}
          onChangeText={(description) => onChange({ ...draft, description })}
        />
      </AnalysisField>
      <AnalysisField label="Markdown 正文">
        <FormTextInput
          multiline
          aria-label="结果正文"
          maxLength={ANALYSIS_LENGTH_LIMITS.text}
          value={draft.content}
          onChangeText={(content) => onChange({ ...draft, content })}
          style={styles.prompt}
        />
      </AnalysisField>
    </>
  );
}
