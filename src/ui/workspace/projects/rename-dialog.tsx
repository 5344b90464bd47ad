/*
 * Edits a work's name in a local draft and submits the trimmed result. The draft lives as long as
 * the dialog is mounted, so the text survives a failed save.
 */
import { useState } from "react";
import { Text } from "react-native";
import { TitleField } from "@/ui/kit/forms/title-field";
import { useDialogStyles } from "@/ui/kit/modals/dialog-card";
import type { WorkspaceProjectActionTarget } from "./action-target";
import { WorkspaceDialog } from "./dialog";
import { workspaceTypeLabels } from "./type-labels";

interface WorkspaceProjectRenameDialogProps {
  readonly target: WorkspaceProjectActionTarget;
  /**
   * Locks the field and blocks a second submission while a save runs.
   */
  readonly pending: boolean;
  readonly onCancel: () => void;
  readonly onSubmit: (title: string) => void;
}

/** Stays open until its owner removes it, so that a name that failed to save can be tried again. */
export function WorkspaceProjectRenameDialog({
  target,
  pending,
  onCancel,
  onSubmit,
}: WorkspaceProjectRenameDialogProps) {
  const styles = useDialogStyles();
  // The title is read only on mount; a different target needs a fresh dialog to start from its own
  // name.
  const [text, setText] = useState(target.title);
  const title = text.trim();
  // Spaces alone don't count as a change: "Draft " trims to "Draft" and can't be saved over
  // "Draft".
  const canSave = title !== "" && title !== target.title;
  // The keyboard's submit key also ends up here, past the disabled button, so the conditions are
  // checked again.
  const submit = () => {
    if (canSave && !pending) onSubmit(title);
  };
  return (
    <WorkspaceDialog
      title="修改作品名称"
      description={`${workspaceTypeLabels[target.workspaceType]} · ${target.title}`}
      closeLabel="取消修改作品名称"
      onClose={onCancel}
      confirmLabel="保存"
      disabled={!canSave}
      pending={pending}
      onConfirm={submit}
    >
      <TitleField
        aria-label="新的作品名称"
        editable={!pending}
        value={text}
        onChangeText={setText}
        onSubmitEditing={submit}
      />
      <Text style={styles.help}>名称会同步显示在侧栏中，项目内部稳定 ID 不会改变。</Text>
    </WorkspaceDialog>
  );
}
