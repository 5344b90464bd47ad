import type { ReactNode } from "react";
import { Text } from "react-native";
import { FormActions, type FormActionsProps } from "@/ui/kit/forms/actions";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";

interface WorkspaceDialogProps extends Omit<FormActionsProps, "onCancel"> {
  readonly children: ReactNode;
  readonly title: string;
  readonly description?: string;
  /** The accessibility label of the backdrop. */
  readonly closeLabel: string;
  readonly maxWidth?: number;
  readonly onClose: () => void;
}

/** A small dialog about a work or a part of it, with cancel and confirm buttons. */
export function WorkspaceDialog({
  children,
  title,
  description,
  closeLabel,
  maxWidth,
  onClose,
  ...actions
}: WorkspaceDialogProps) {
  const styles = useDialogStyles();
  return (
    <DialogCard
      title={title}
      closeLabel={closeLabel}
      maxWidth={maxWidth}
      actions={<FormActions {...actions} onCancel={onClose} />}
      onClose={onClose}
    >
      {description !== undefined && (
        // Truncated, or a title of 256 characters would push the question out of view.
        <Text numberOfLines={3} style={styles.description}>
          {description}
        </Text>
      )}
      {children}
    </DialogCard>
  );
}
