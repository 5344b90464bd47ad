import { Text } from "react-native";
import { FormActions } from "@/ui/kit/forms/actions";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";
import type { ConversationHistoryItem } from "./items";

interface ConversationDeleteDialogProps {
  readonly item: ConversationHistoryItem;
  readonly disabled: boolean;
  readonly pending: boolean;
  readonly onConfirm: () => void;
  readonly onClose: () => void;
}

export function ConversationDeleteDialog({
  item,
  disabled,
  pending,
  onConfirm,
  onClose,
}: ConversationDeleteDialogProps) {
  const styles = useDialogStyles();
  return (
    <DialogCard
      title="删除对话？"
      closeLabel="取消删除对话"
      onClose={onClose}
      actions={
        <FormActions
          confirmLabel="删除对话"
          tone="danger"
          disabled={disabled}
          pending={pending}
          onConfirm={onConfirm}
          onCancel={onClose}
        />
      }
    >
      <Text numberOfLines={3} style={styles.description}>
        {item.title}
      </Text>
      <Text style={styles.dangerText}>
        对话记录将被永久删除，已写入作品的正文会保留。
        {item.current && "删除后将开始一个新对话。"}
      </Text>
    </DialogCard>
  );
}
