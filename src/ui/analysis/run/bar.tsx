/*
 * Lays out the bar from which a run is started and stopped: a line of text, the model chip and a
 * single action button. It keeps no state, so what it shows follows from its props and each press
 * goes back to the caller.
 */
import { Text, View } from "react-native";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useTheme } from "@/ui/theme/provider";
import { ModelChip } from "./model-chip";
import type { AnalysisModelChoice } from "./use-model";

interface AnalysisRunBarProps {
  readonly choice: AnalysisModelChoice;
  readonly summary: string;
  /** Why a run can't start; shown in place of the summary. */
  readonly hint: string | null;
  /**
   * Not enough alone: `disabled` blocks the start button too.
   */
  readonly canStart: boolean;
  /**
   * Locks the model chip and swaps the start button for the stop button.
   */
  readonly running: boolean;
  /**
   * Read just while `running` is true, as the loading state of the stop button.
   */
  readonly stopping: boolean;
  /** Leaves the stop button usable. */
  readonly disabled: boolean;
  readonly onChoose: (choice: AnalysisModelChoice) => void;
  readonly onStart: () => void;
  readonly onStop: () => void;
}

/**
 * A hint brings an alert icon and a polite live region, so a screen reader announces why a run
 * can't start. The summary is not live, so ticking items does not make it speak.
 */
export function AnalysisRunBar({
  choice,
  summary,
  hint,
  canStart,
  running,
  stopping,
  disabled,
  onChoose,
  onStart,
  onStop,
}: AnalysisRunBarProps) {
  const { colors } = useTheme();
  const styles = useAnalysisStyles();
  return (
    <View style={styles.bar}>
      <View style={styles.hintRow}>
        {hint !== null && <AppIcon name="alert" size={14} color={colors.faint} />}
        <Text aria-live={hint === null ? "off" : "polite"} style={styles.footerText}>
          {hint ?? summary}
        </Text>
      </View>
      <View style={styles.barRow}>
        <ModelChip choice={choice} disabled={disabled || running} onChoose={onChoose} />
        {running ? (
          <AppButton
            label="停止"
            icon="stop"
            tone="secondary"
            loading={stopping}
            style={styles.barAction}
            onPress={onStop}
          />
        ) : (
          <AppButton
            label="开始分析"
            icon="sparkles"
            disabled={disabled || !canStart}
            style={styles.barAction}
            onPress={onStart}
          />
        )}
      </View>
    </View>
  );
}
