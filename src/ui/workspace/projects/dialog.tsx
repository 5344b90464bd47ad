import type { ReactNode } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { FormActions, type FormActionsProps } from "@/ui/kit/forms/actions";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

interface WorkspaceDialogProps extends Omit<FormActionsProps, "onCancel"> {
  readonly children: ReactNode;
  readonly title: string;
  readonly description?: string;
  /** Spoken for everything beside the card. */
  readonly closeLabel: string;
  readonly maxWidth?: number;
  readonly onClose: () => void;
}

/** A small card in the middle of the screen that asks one thing about a work or a part of it. */
export function WorkspaceDialog({
  children,
  title,
  description,
  closeLabel,
  maxWidth = 360,
  onClose,
  ...actions
}: WorkspaceDialogProps) {
  const styles = useWorkspaceDialogStyles();
  return (
    <ModalLayer label={title} closeLabel={closeLabel} onClose={onClose}>
      <View style={[styles.dialog, { maxWidth }]}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        <ScrollView
          keyboardShouldPersistTaps="handled"
          style={styles.scroll}
          contentContainerStyle={styles.content}
        >
          {description !== undefined && (
            // A title of 256 characters must not push what is asked out of sight.
            <Text numberOfLines={3} style={styles.description}>
              {description}
            </Text>
          )}
          {children}
        </ScrollView>
        <FormActions {...actions} onCancel={onClose} />
      </View>
    </ModalLayer>
  );
}

export const useWorkspaceDialogStyles = themedStyles((colors) =>
  StyleSheet.create({
    dialog: {
      width: "100%",
      maxHeight: "100%",
      alignSelf: "center",
      gap: spacing.md,
      padding: spacing.xl,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    title: { ...typography.title, color: colors.ink },
    scroll: { flexGrow: 0 },
    content: { gap: spacing.md },
    description: { ...typography.caption, lineHeight: 19, color: colors.muted },
    dangerText: { ...typography.caption, lineHeight: 19, color: colors.danger },
    help: { ...typography.micro, fontWeight: "400", lineHeight: 17, color: colors.faint },
  }),
);
