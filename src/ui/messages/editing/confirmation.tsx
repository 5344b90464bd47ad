/*
 * Asks before a resend clears the messages after the edited prompt, and passes the answer to its
 * caller through two callbacks.
 */
import { Text } from "react-native";
import { FormActions } from "@/ui/kit/forms/actions";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";

interface RewriteConfirmationProps {
  readonly pending: boolean;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

export function ConversationRewriteConfirmation(props: RewriteConfirmationProps) {
  const styles = useDialogStyles();
  // Closing counts as cancelling, but does nothing while `pending`, so the dialog can't be
  // dismissed in the middle of a resend.
  const close = () => {
    if (!props.pending) props.onCancel();
  };
  return (
    <DialogCard
      title="修改并重新发送？"
      closeLabel="取消重新发送"
      actions={<FormActions confirmLabel="重新发送" {...props} />}
      onClose={close}
    >
      <Text style={styles.description}>
        重新发送将清除这条消息之后的对话，已写入作品或资料库的内容不会撤销。
      </Text>
    </DialogCard>
  );
}
