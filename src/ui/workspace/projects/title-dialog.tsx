/*
 * Asks for the name of a new work, with wording that fits its type. The draft is local and starts
 * empty, and a valid title goes to the owner, which also has to close the dialog.
 */
import { useState } from "react";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { TitleField } from "@/ui/kit/forms/title-field";
import { WorkspaceDialog } from "./dialog";
import { workspaceTypeLabels } from "./type-labels";

interface WorkspaceTitleDialogProps {
  readonly workspaceType: WorkspaceType;
  readonly onCancel: () => void;
  /** Receives the trimmed title, which is never empty. */
  readonly onSubmit: (title: string) => void;
}

export function WorkspaceTitleDialog({
  workspaceType,
  onCancel,
  onSubmit,
}: WorkspaceTitleDialogProps) {
  const [text, setText] = useState("");
  // Used for both the button state and the submission, so a title of spaces counts as empty.
  const title = text.trim();
  const label = workspaceTypeLabels[workspaceType];
  // Submitting from the keyboard skips the disabled button, hence the repeated check.
  const submit = () => {
    if (title !== "") onSubmit(title);
  };
  return (
    <WorkspaceDialog
      title={`新建${label}`}
      description="输入作品名称，创建后仍可修改。"
      closeLabel="取消新建作品"
      onClose={onCancel}
      confirmLabel="创建"
      disabled={title === ""}
      onConfirm={submit}
    >
      <TitleField
        aria-label={`${label}作品名称`}
        placeholder={`例如：我的${label}`}
        value={text}
        onChangeText={setText}
        onSubmitEditing={submit}
      />
    </WorkspaceDialog>
  );
}
