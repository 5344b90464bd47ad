import type { ReactNode } from "react";
import { ScrollView, StyleSheet, Text } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { ModalLayer } from "./layer";

interface QuestionDialogProps {
  readonly title: string;
  readonly message?: string | undefined;
  /** The answers. */
  readonly children: ReactNode;
  readonly onClose: () => void;
}

/** A question in the middle of the screen. It scrolls where the screen is low or the text large. */
export function QuestionDialog({ title, message, children, onClose }: QuestionDialogProps) {
  const styles = useStyles();
  return (
    <ModalLayer label={title} closeLabel={`关闭${title}`} onClose={onClose}>
      <ScrollView style={styles.panel} contentContainerStyle={styles.content}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        {message !== undefined && <Text style={styles.message}>{message}</Text>}
        {children}
      </ScrollView>
    </ModalLayer>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      flexGrow: 0,
      width: "100%",
      maxWidth: 400,
      alignSelf: "center",
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    content: { gap: spacing.md, padding: spacing.xl },
    title: { ...typography.title, color: colors.ink },
    message: { ...typography.body, lineHeight: 22, color: colors.muted },
  }),
);
