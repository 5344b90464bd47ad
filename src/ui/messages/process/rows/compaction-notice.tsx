import { useState } from "react";
import { ScrollView, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { ChatContextCompaction } from "@/domain/conversation/compaction/context-compaction";
import { contextCompactionNotice } from "@/domain/conversation/compaction/notices";
import { AppButton } from "@/ui/kit/controls/app-button";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { ModalWindow } from "@/ui/kit/modals/window";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

export function ContextCompactionNotice({
  compaction,
}: {
  readonly compaction: ChatContextCompaction;
}) {
  const styles = useStyles();
  const [showsSummary, setShowsSummary] = useState(false);
  const notice = contextCompactionNotice(compaction);
  if (notice === null) return null;
  const { status, tokensBefore, tokensAfter, summaryModelFallback, checkpoint } = compaction;
  return (
    <View style={styles.notice}>
      <Text aria-live="polite" style={status === "failed" ? styles.failed : styles.text}>
        {notice}
      </Text>
      {summaryModelFallback && <Text style={styles.note}>摘要模型不可用，已使用当前模型</Text>}
      {status === "completed" && tokensBefore !== undefined && tokensAfter !== undefined && (
        <Text style={styles.note}>{`约 ${tokensBefore} → ${tokensAfter} tokens`}</Text>
      )}
      {checkpoint && (
        <AppButton
          compact
          tone="ghost"
          style={styles.open}
          label="查看摘要"
          accessibilityLabel="查看上下文压缩摘要"
          onPress={() => setShowsSummary(true)}
        />
      )}
      {checkpoint && showsSummary && (
        <ContextCheckpointSheet
          summary={checkpoint.summary}
          onClose={() => setShowsSummary(false)}
        />
      )}
    </View>
  );
}

interface ContextCheckpointSheetProps {
  readonly summary: string;
  readonly onClose: () => void;
}

/** Open while mounted. A tap beside the sheet leaves it open. */
function ContextCheckpointSheet({ summary, onClose }: ContextCheckpointSheetProps) {
  const styles = useStyles();
  const { bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  return (
    <ModalWindow label="上下文摘要" animation="none" onClose={onClose}>
      <View style={styles.backdrop}>
        <View style={[styles.sheet, { maxHeight: height * 0.85, marginBottom: bottom }]}>
          <View style={styles.header}>
            <Text role="heading" style={styles.title}>
              上下文摘要
            </Text>
            <IconButton icon="close" accessibilityLabel="关闭摘要" onPress={onClose} />
          </View>
          <ScrollView tabIndex={0} contentContainerStyle={styles.content}>
            <Text selectable style={styles.summary}>
              {summary}
            </Text>
          </ScrollView>
        </View>
      </View>
    </ModalWindow>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    notice: { alignItems: "flex-start", gap: spacing.xxs, paddingVertical: spacing.xxs },
    text: { ...typography.caption, color: colors.muted },
    failed: { ...typography.caption, color: colors.danger },
    note: { ...typography.caption, color: colors.faint },
    open: { marginLeft: -spacing.md },
    backdrop: {
      flex: 1,
      justifyContent: "flex-end",
      padding: spacing.sm,
      backgroundColor: colors.backdrop,
    },
    sheet: {
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    header: {
      flexDirection: "row",
      alignItems: "center",
      paddingTop: spacing.md,
      paddingLeft: spacing.lg,
      paddingRight: spacing.md,
    },
    title: { ...typography.heading, flex: 1, color: colors.ink },
    content: { padding: spacing.lg },
    summary: { ...typography.body, color: colors.ink },
  }),
);
