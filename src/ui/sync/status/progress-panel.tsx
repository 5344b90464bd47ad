/*
 * Draws the running or last sync operation as a stage line, a progress bar and two lines of text,
 * all worded by `syncProgressPresentation`. While an operation is pending it adds a button that
 * calls `cancel`.
 */
import { Text, View } from "react-native";
import type { SyncStatus } from "@/domain/sync/status";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useSyncStyles } from "@/ui/sync/styles";
import { syncProgressPresentation } from "./progress";

interface SyncProgressPanelProps {
  readonly status: SyncStatus;
  readonly pending: boolean;
  readonly cancel: () => void;
}

export function SyncProgressPanel({ status, pending, cancel }: SyncProgressPanelProps) {
  const styles = useSyncStyles();
  const { stage, count, determinate, completed, total, percent, detail, secondary } =
    syncProgressPresentation(status, pending);
  // Spread into the bar only when the numbers are determinate; otherwise assistive technology gets
  // just the text value and no misleading range.
  const range = { "aria-valuemin": 0, "aria-valuemax": total, "aria-valuenow": completed };
  // During "applying" the button stays visible but is disabled and relabelled, so a write to this
  // device can't be cancelled from here.
  const isWriting = status.progress.phase === "applying";
  return (
    <View style={styles.section}>
      <View aria-live="polite" style={styles.between}>
        <Text style={styles.label}>{stage}</Text>
        <Text style={styles.muted}>{count}</Text>
      </View>
      <View
        accessible
        role="progressbar"
        aria-label={stage}
        aria-busy={pending}
        aria-valuetext={count}
        {...(determinate && range)}
        style={[styles.progressTrack, pending && !determinate && styles.progressUnknown]}
      >
        <View style={[styles.progressFill, { width: `${percent}%` }]} />
      </View>
      <Text style={styles.text}>{detail}</Text>
      <Text style={styles.muted}>{secondary}</Text>
      {pending && (
        <AppButton
          label={isWriting ? "正在安全写入" : "取消"}
          tone="ghost"
          disabled={isWriting}
          onPress={cancel}
        />
      )}
    </View>
  );
}
