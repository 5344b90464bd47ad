/*
 * Asks for confirmation before something is deleted. It deletes nothing itself: both answers go to
 * the owner, which closes the dialog by no longer rendering it.
 */
import { Text } from "react-native";
import { FormActions } from "@/ui/kit/forms/actions";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";

interface AnalysisDeleteDialogProps {
  /** The name of what is deleted. */
  readonly title: string;
  readonly description: string;
  /**
   * Passed on to the form actions while the owner's work is under way.
   */
  readonly pending: boolean;
  /**
   * Serves the cancel button as well as closing the card.
   */
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

/** Open while mounted. */
export function AnalysisDeleteDialog({
  title,
  description,
  pending,
  onCancel,
  onConfirm,
}: AnalysisDeleteDialogProps) {
  const styles = useDialogStyles();
  return (
    <DialogCard
      title={`删除「${title}」？`}
      closeLabel="取消删除"
      onClose={onCancel}
      actions={
        <FormActions
          confirmLabel="确认删除"
          tone="danger"
          pending={pending}
          onCancel={onCancel}
          onConfirm={onConfirm}
        />
      }
    >
      <Text style={styles.description}>{description}</Text>
    </DialogCard>
  );
}
