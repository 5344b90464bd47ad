/*
 * Asks for confirmation before a chapter is deleted, naming the chapter and what is lost with it;
 * the deletion itself is left to onConfirm.
 */
import { Text } from "react-native";
import { useDialogStyles } from "@/ui/kit/modals/dialog-card";
import { WorkspaceDialog } from "@/ui/workspace/projects/dialog";

interface ChapterDeleteDialogProps {
  readonly title: string;
  readonly locked: boolean;
  /**
   * The dialog stays up during the request, as the owner ignores onClose until it has ended, and
   * is removed once the outcome is known.
   */
  readonly pending: boolean;
  readonly onConfirm: () => void;
  readonly onClose: () => void;
}

export function ChapterDeleteDialog({
  title,
  locked,
  pending,
  onConfirm,
  onClose,
}: ChapterDeleteDialogProps) {
  const styles = useDialogStyles();
  return (
    <WorkspaceDialog
      title="删除章节？"
      description={title}
      closeLabel="取消删除章节"
      maxWidth={500}
      onClose={onClose}
      confirmLabel="确认删除"
      pendingLabel="删除中…"
      tone="danger"
      disabled={locked}
      pending={pending}
      onConfirm={onConfirm}
    >
      <Text style={styles.dangerText}>
        本章的章卡、正文和连续性文件将永久删除，关联的叙事落点和伏笔触点也会移除，此操作无法撤销。
      </Text>
      <Text style={styles.description}>
        涉及本章的账本批次及后续记录会失效，其余章节的正文保留。
      </Text>
    </WorkspaceDialog>
  );
}
