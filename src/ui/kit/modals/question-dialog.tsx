import type { ReactNode } from "react";
import { Text } from "react-native";
import { DialogCard, useDialogStyles } from "./dialog-card";

interface QuestionDialogProps {
  readonly title: string;
  readonly message?: string | undefined;
  /** Shows the message as a warning. */
  readonly destructive?: boolean | undefined;
  /** The buttons. */
  readonly children: ReactNode;
  readonly onClose: () => void;
}

/** A confirmation with buttons of the caller's choice. For cancel and confirm, use `useConfirm`. */
export function QuestionDialog({
  title,
  message,
  destructive,
  children,
  onClose,
}: QuestionDialogProps) {
  const styles = useDialogStyles();
  return (
    <DialogCard title={title} closeLabel={`关闭${title}`} actions={children} onClose={onClose}>
      {message !== undefined && (
        <Text style={destructive ? styles.dangerText : styles.description}>{message}</Text>
      )}
    </DialogCard>
  );
}
