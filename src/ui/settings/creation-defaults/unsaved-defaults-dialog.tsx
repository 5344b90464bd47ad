/*
 * Asks what to do with unsaved defaults when the user tries to leave the page. It just reports the
 * answer: saving, leaving and closing the dialog are up to the caller.
 */
import { View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { QuestionDialog } from "@/ui/kit/modals/question-dialog";
import { useCreationDefaultsStyles } from "./styles";

interface UnsavedDefaultsDialogProps {
  readonly onSave: () => void;
  readonly onDiscard: () => void;
  /**
   * Also called when the dialog is closed without choosing a button, so dismissing it counts as
   * staying.
   */
  readonly onStay: () => void;
}

export function UnsavedDefaultsDialog({ onSave, onDiscard, onStay }: UnsavedDefaultsDialogProps) {
  const styles = useCreationDefaultsStyles();
  return (
    <QuestionDialog
      title="默认结构尚未保存"
      message="保存后用于新建作品，或放弃本次修改。"
      onClose={onStay}
    >
      <View style={styles.dialogButtons}>
        <AppButton label="保存并离开" onPress={onSave} />
        <AppButton label="放弃修改" tone="secondary" onPress={onDiscard} />
        <AppButton label="继续编辑" tone="ghost" onPress={onStay} />
      </View>
    </QuestionDialog>
  );
}
