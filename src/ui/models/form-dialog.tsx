/*
 * Lays out a model dialog as a description, the caller's fields and two buttons that share the
 * width equally. It keeps no state of its own: the caller owns the field values, sets the flags
 * and does the closing.
 */
import type { ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";
import { spacing } from "@/ui/theme/design-tokens";

interface ModelFormDialogProps {
  readonly children: ReactNode;
  readonly title: string;
  /**
   * The close label is built from title even when this is given, as in "关闭高级配置".
   */
  readonly accessibilityLabel?: string;
  readonly description: string;
  readonly maxWidth: number;
  readonly confirmLabel: string;
  /** Disables both buttons. */
  readonly disabled?: boolean;
  /**
   * Reaches only the confirming button, as its loading state. The cancel button follows disabled
   * alone, so a caller that wants both held during a save sets both flags.
   */
  readonly saving?: boolean;
  readonly onConfirm: () => void;
  /**
   * Also handed to the card itself, where disabled doesn't apply, so a caller that must stay open
   * has to check that in its handler.
   */
  readonly onClose: () => void;
}

/** A card with a few fields above "取消" and one confirming button. */
export function ModelFormDialog({
  children,
  title,
  accessibilityLabel,
  description,
  maxWidth,
  confirmLabel,
  disabled = false,
  saving = false,
  onConfirm,
  onClose,
}: ModelFormDialogProps) {
  const styles = useDialogStyles();
  const button = { compact: true, disabled, style: layout.action };
  return (
    <DialogCard
      title={title}
      accessibilityLabel={accessibilityLabel}
      closeLabel={`关闭${title}`}
      maxWidth={maxWidth}
      onClose={onClose}
      actions={
        <View style={layout.actions}>
          <AppButton {...button} label="取消" tone="secondary" onPress={onClose} />
          <AppButton {...button} label={confirmLabel} loading={saving} onPress={onConfirm} />
        </View>
      }
    >
      <Text style={styles.description}>{description}</Text>
      <View style={layout.fields}>{children}</View>
    </DialogCard>
  );
}

const layout = StyleSheet.create({
  // The padding keeps the inputs' focus frames from being clipped.
  fields: { gap: spacing.md, padding: 2 },
  actions: { flexDirection: "row", gap: spacing.sm },
  action: { flex: 1 },
});
