/*
 * Lays out a cancel and a confirm button and shows on them that the confirmed work is under way.
 * The caller owns `pending`: it locks the cancel button and puts the confirm button into one of
 * two waiting states, depending on whether there is a label for it.
 */
import { StyleSheet, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { spacing } from "@/ui/theme/design-tokens";

export interface FormActionsProps {
  readonly confirmLabel: string;
  /** The label while pending; without it the button shows a spinner. */
  readonly pendingLabel?: string;
  readonly tone?: "primary" | "danger";
  readonly disabled?: boolean;
  readonly pending?: boolean;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** The cancel and confirm buttons of a form or dialog, in equal widths. */
export function FormActions({
  confirmLabel,
  pendingLabel,
  tone = "primary",
  disabled = false,
  pending = false,
  onConfirm,
  onCancel,
}: FormActionsProps) {
  // Exactly one waiting state applies while pending: with a `pendingLabel` the text changes and
  // `busy` is set, without one the confirm label stays and `loading` is set. An empty string
  // counts as a label.
  const showsPendingLabel = pending && pendingLabel !== undefined;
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
        label={showsPendingLabel ? pendingLabel : confirmLabel}
        tone={tone}
        disabled={disabled}
        busy={showsPendingLabel}
        loading={pending && !showsPendingLabel}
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
