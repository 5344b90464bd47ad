/*
 * Shows the details of the context usage: a larger ring beside the model's name, the status and
 * the token counts, with notes below a dividing line. All of it comes from the usage passed in, so
 * an open sheet follows new measurements. The sheet keeps no state and leaves closing to its owner
 * through onClose.
 */
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { ComposerSheet, SheetHeader } from "@/ui/chat/sheets/sheet";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import {
  contextUsageOverLimitNote,
  contextUsageSourceLabel,
  contextUsageStatusLabel,
  contextUsageTokenLabel,
  contextUsageWindowNote,
} from "./labels";
import { ContextUsageRing } from "./ring";
import type { ContextUsage } from "./use-context-usage";

interface ContextUsageSheetProps {
  readonly usage: ContextUsage;
  readonly onClose: () => void;
}

export function ContextUsageSheet({ usage, onClose }: ContextUsageSheetProps) {
  const styles = useStyles();
  const { model, measurement, omission } = usage;
  // Null when no model is selected; the line is then left out.
  const tokens = contextUsageTokenLabel(measurement);
  // The order here is the order on screen. A measured request beyond a known limit, with no turns
  // left out, keeps two notes: the source and the warning. The texts also serve as React keys
  // below, so no two notes may read the same.
  const notes = [
    contextUsageSourceLabel(measurement),
    contextUsageOverLimitNote(measurement),
    contextUsageWindowNote(measurement),
    omission,
  ].filter((note) => note !== null);
  return (
    <ComposerSheet
      label="上下文"
      closeLabel="关闭上下文详情"
      maxHeightShare={0.6}
      onClose={onClose}
    >
      <SheetHeader title="上下文" onClose={onClose} />
      <ScrollView style={styles.scroll}>
        <View style={styles.summary}>
          <ContextUsageRing measurement={measurement} size={28} />
          <View style={styles.texts}>
            {model && (
              <Text numberOfLines={1} style={styles.model}>
                {model.label}
              </Text>
            )}
            <Text style={[styles.status, measurement.state === "over-limit" && styles.overLimit]}>
              {contextUsageStatusLabel(measurement)}
            </Text>
            {tokens !== null && <Text style={styles.detail}>{tokens}</Text>}
          </View>
        </View>
        {notes.length > 0 && (
          <View style={styles.notes}>
            {notes.map((note) => (
              <Text key={note} style={styles.detail}>
                {note}
              </Text>
            ))}
          </View>
        )}
      </ScrollView>
    </ComposerSheet>
  );
}

/**
 * The scroll view does not grow, so a short sheet stays as low as its content and scrolling starts
 * only when the height runs out. The texts may shrink below their natural width, which lets a long
 * model name be cut to one line beside the ring.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    scroll: { flexGrow: 0 },
    summary: { flexDirection: "row", alignItems: "center", gap: spacing.lg, padding: spacing.lg },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    model: { ...typography.caption, color: colors.faint },
    status: { ...typography.heading, color: colors.ink },
    overLimit: { color: colors.danger },
    detail: { ...typography.caption, fontWeight: "400", color: colors.muted },
    notes: {
      gap: spacing.xxs,
      padding: spacing.lg,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
  }),
);
