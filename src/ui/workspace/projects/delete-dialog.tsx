/*
 * Asks for confirmation before a work is deleted, naming its type and title. It deletes nothing
 * itself: the owner does so in onConfirm and reports progress through pending.
 */
import { Text } from "react-native";
import { useDialogStyles } from "@/ui/kit/modals/dialog-card";
import type { WorkspaceProjectActionTarget } from "./action-target";
import { WorkspaceDialog } from "./dialog";
import { workspaceTypeLabels } from "./type-labels";

interface WorkspaceProjectDeleteDialogProps {
  readonly target: WorkspaceProjectActionTarget;
  /**
   * True while the deletion runs; it is also handed to the action buttons.
   */
  readonly pending: boolean;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

/** Stays open until its owner removes it, so that a deletion that failed can be tried again. */
export function WorkspaceProjectDeleteDialog({
  target,
  pending,
  onCancel,
  onConfirm,
}: WorkspaceProjectDeleteDialogProps) {
  const styles = useDialogStyles();
  // Serves the cancel button and the backdrop alike. During a deletion it does nothing, so the
  // dialog can't vanish before the outcome is known.
  const cancel = () => {
    if (!pending) onCancel();
  };
  return (
    <WorkspaceDialog
      title="删除作品？"
      description={`${workspaceTypeLabels[target.workspaceType]} · ${target.title}`}
      closeLabel="取消删除作品"
      onClose={cancel}
      confirmLabel="永久删除"
      tone="danger"
      pending={pending}
      onConfirm={onConfirm}
    >
      <Text style={styles.dangerText}>
        该作品的全部正文、设定和对话记录都将被永久删除，此操作无法撤销。
      </Text>
    </WorkspaceDialog>
  );
}
