import { StyleSheet, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { spacing } from "@/ui/theme/design-tokens";

export interface FormActionsProps {
  readonly confirmLabel: string;
  /** Said while it is being done; without it the button shows a spinner. */
  readonly pendingLabel?: string;
  readonly tone?: "primary" | "danger";
  readonly disabled?: boolean;
  readonly pending?: boolean;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** The foot of a form: the way back, and beside it what the form is for. */
export function FormActions({
  confirmLabel,
  pendingLabel,
  tone = "primary",
  disabled = false,
  pending = false,
  onConfirm,
  onCancel,
}: FormActionsProps) {
  const tellsProgress = pending && pendingLabel !== undefined;
  return (
    <View style={styles.actions}>
      <AppButton
        label="取消"
        tone="secondary"
        disabled={pending}
        style={styles.action}
        onPress={onCancel}
      />
      <AppButton
        label={tellsProgress ? pendingLabel : confirmLabel}
        tone={tone}
        disabled={disabled}
        busy={tellsProgress}
        loading={pending && !tellsProgress}
        style={styles.action}
        onPress={onConfirm}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  actions: { flexDirection: "row", gap: spacing.sm },
  action: { flex: 1, minWidth: 0 },
});
