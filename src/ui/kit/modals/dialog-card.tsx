import type { ReactNode } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { DoubleTapGuard } from "./double-tap-guard";
import { ModalLayer } from "./layer";

interface DialogCardProps {
  readonly title: string;
  /** The title, unless given. */
  readonly accessibilityLabel?: string | undefined;
  /** Stands beside the title; usually a close button. */
  readonly titleAction?: ReactNode;
  /** The body; it scrolls between the title and the actions. */
  readonly children: ReactNode;
  readonly actions: ReactNode;
  /** The accessibility label of the backdrop. */
  readonly closeLabel: string;
  readonly maxWidth?: number | undefined;
  readonly animation?: "fade" | "none";
  readonly onClose: () => void;
}

/** The centred card that every confirmation and small form is built on. */
export function DialogCard({
  title,
  accessibilityLabel = title,
  titleAction,
  children,
  actions,
  closeLabel,
  maxWidth = 360,
  animation = "fade",
  onClose,
}: DialogCardProps) {
  const styles = useDialogStyles();
  return (
    <ModalLayer
      label={accessibilityLabel}
      closeLabel={closeLabel}
      animation={animation}
      onClose={onClose}
    >
      <View style={[styles.dialog, { maxWidth }]}>
        <View style={styles.titleRow}>
          <Text role="heading" style={[styles.title, styles.titleText]}>
            {title}
          </Text>
          {titleAction}
        </View>
        <ScrollView
          keyboardShouldPersistTaps="handled"
          style={styles.scroll}
          contentContainerStyle={styles.content}
        >
          {children}
        </ScrollView>
        {actions}
        {/* A dialog of several steps has a title for each. */}
        <DoubleTapGuard key={title} />
      </View>
    </ModalLayer>
  );
}

export const useDialogStyles = themedStyles((colors) =>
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
    titleRow: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    titleText: { flex: 1 },
    scroll: { flexGrow: 0 },
    content: { gap: spacing.md },
    description: { ...typography.caption, lineHeight: 19, color: colors.muted },
    dangerText: { ...typography.caption, lineHeight: 19, color: colors.danger },
    help: { ...typography.micro, fontWeight: "400", lineHeight: 17, color: colors.faint },
  }),
);
