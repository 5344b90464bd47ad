/*
 * Carries out one step on the open library or entry: creating an entry, renaming or deleting. The
 * step picks the fields, the button and the messages, while the document's selection decides
 * whether a rename or a deletion concerns the library or the entry. Submitting builds a change,
 * hands it to the store and waits for the outcome. Only a "done" outcome closes the dialog.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { LibraryChange } from "@/application/libraries/document-actions";
import { failureMessage } from "@/application/outcome";
import { MATERIAL_STAGE_LABELS, SKILL_STAGE_LABELS } from "@/domain/catalog/labels";
import type { LibraryDocument, LibraryWorkspace } from "@/domain/catalog/library/management";
import { libraryAllowedStageIds } from "@/domain/catalog/library/stages";
import { useAppStore } from "@/ui/app-store";
import { FormActions } from "@/ui/kit/forms/actions";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormSelect } from "@/ui/kit/forms/select";
import { TitleField } from "@/ui/kit/forms/title-field";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";

export type ManageStep = "create" | "rename" | "delete";

interface LibraryManageFormProps {
  readonly step: ManageStep;
  readonly title: string;
  readonly loaded: LibraryWorkspace;
  readonly pending: boolean;
  /** Returns to the menu. */
  readonly onCancel: () => void;
  /**
   * Closes the whole dialog, menu included.
   */
  readonly onClose: () => void;
}

/**
 * Shared with the action menu, so both steps have the same label for closing.
 */
export const MANAGE_CLOSE_LABEL = "关闭资料操作菜单";

const STEPS = {
  create: { confirm: "创建", tone: "primary", done: "条目已创建。" },
  rename: { confirm: "保存", tone: "primary", done: "名称已更新。" },
  delete: { confirm: "确认删除", tone: "danger", done: "已删除。" },
} as const;

/**
 * Stage ids of both domains in one table; for an id found in both, the material label wins.
 */
const STAGE_LABELS = { ...SKILL_STAGE_LABELS, ...MATERIAL_STAGE_LABELS };

/** Stays open after a failure, with what the author has entered. */
export function LibraryManageForm({
  step,
  title,
  loaded: { document, context },
  pending,
  onCancel,
  onClose,
}: LibraryManageFormProps) {
  const styles = useDialogStyles();
  const manageLibrary = useAppStore((app) => app.manageLibrary);
  const { showSuccess, showWarning, showError } = useAppToast();
  // Becomes part of the change's kind: "rename" with an entry open gives "rename-entry", otherwise
  // "rename-library".
  const subject = document.selection.entryId === null ? "library" : "entry";
  const currentName = subject === "entry" ? document.title : document.libraryTitle;
  const stageIds = libraryAllowedStageIds(context.domain, context.kind);
  // Read only when the form mounts, so a later change of the stored name does not overwrite what
  // is being typed. A new entry starts without a name.
  const [name, setName] = useState(step === "create" ? "" : currentName);
  // The first allowed stage is preselected; if there is none, the stage id stays an empty string.
  const [stageId, setStageId] = useState<string>(stageIds[0] ?? "");
  const disabled = pending || document.readOnly;

  const submit = async () => {
    // The name field can submit without the confirm button, so a pending or read-only state is
    // checked here again.
    if (disabled) return;
    const newName = name.trim();
    // A deletion has no name field and skips this check. For the other steps a name of spaces
    // alone is refused before the store is called.
    if (step !== "delete" && newName === "") return showWarning("名称不能为空。");
    // All three changes are built, but only the one for the current step is sent. The Record type
    // makes the compiler ask for a change whenever a step is added.
    const changes: Record<ManageStep, LibraryChange> = {
      create: { kind: "create-entry", title: newName, stageId },
      rename: { kind: `rename-${subject}`, title: newName },
      delete: { kind: `delete-${subject}` },
    };
    // The dialog stays mounted during this wait, and the store's pending flag is what blocks a
    // second submit.
    const outcome = await manageLibrary(changes[step]);
    if (outcome.status !== "done")
      return showError(failureMessage(outcome, "操作未完成，请重试。"));
    onClose();
    showSuccess(STEPS[step].done);
  };

  return (
    <DialogCard
      title={title}
      closeLabel={MANAGE_CLOSE_LABEL}
      actions={
        <FormActions
          confirmLabel={STEPS[step].confirm}
          tone={STEPS[step].tone}
          disabled={document.readOnly}
          pending={pending}
          onConfirm={() => void submit()}
          onCancel={onCancel}
        />
      }
      onClose={() => {
        // While a change is pending the dialog can't be closed this way, so its outcome still
        // finds the form open.
        if (!pending) onClose();
      }}
    >
      {step === "delete" ? (
        <Text style={styles.dangerText}>{deletionQuestion(document)}</Text>
      ) : (
        <TitleField
          label="名称"
          aria-label="库或条目名称"
          editable={!disabled}
          value={name}
          onChangeText={setName}
          onSubmitEditing={() => void submit()}
        />
      )}
      {step === "create" && (
        <View>
          <FieldLabel>栏目</FieldLabel>
          <FormSelect
            accessibilityLabel="条目栏目"
            title="选择栏目"
            options={stageIds.map((id) => ({ value: id, label: STAGE_LABELS[id] }))}
            value={stageId}
            disabled={disabled}
            onChange={setStageId}
          />
        </View>
      )}
    </DialogCard>
  );
}

/**
 * A library's deletion also takes its entries and local conversations, so its question names them;
 * an entry's question names just the entry.
 */
function deletionQuestion({ selection, title, libraryTitle }: LibraryDocument): string {
  if (selection.entryId !== null) return `确认删除“${title}”？此操作无法撤销。`;
  const word = LIBRARY_WORDS[selection.domain].noun;
  return `确认删除${word}库“${libraryTitle}”？库内全部条目和本地会话将一并删除，并从所属分组中移除。此操作无法撤销。`;
}
