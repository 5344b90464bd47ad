/*
 * Shows how the tasks of an analysis run are doing, with a retry button on those that failed or
 * were stopped. Tasks and presets both come from the app store, so the rows follow a run without
 * the parent passing anything on. A task holds just the id of its preset, which is why the name is
 * looked up here. Retrying and moving to the results are left to the caller.
 */
import { ActivityIndicator, Text, View } from "react-native";
import { type AnalysisTask, isAnalysisRunning } from "@/application/analysis/state";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AnalysisSection } from "@/ui/analysis/widgets/section";
import { AnalysisTag } from "@/ui/analysis/widgets/tag";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useTheme } from "@/ui/theme/provider";

interface AnalysisProgressProps {
  /**
   * Affects the retry buttons alone; the button to the results stays usable.
   */
  readonly disabled: boolean;
  readonly onRetry: (profileId: string) => void;
  readonly onShowResults: () => void;
}

/** A status without an icon shows a spinner. */
const STATUS_LOOKS = {
  waiting: { label: "排队中", tone: "neutral", icon: "history", color: "faint" },
  running: { label: "分析中", tone: "neutral", icon: null, color: "muted" },
  complete: { label: "已完成", tone: "success", icon: "check", color: "success" },
  failed: { label: "失败", tone: "danger", icon: "alert", color: "danger" },
  cancelled: { label: "已停止", tone: "neutral", icon: "history", color: "faint" },
} as const;

/** The tasks of the current run, or the last. */
export function AnalysisProgress({ disabled, onRetry, onShowResults }: AnalysisProgressProps) {
  const tasks = useAppStore((app) => app.shortAnalysisTasks);
  const profiles = useAppStore((app) => app.shortAnalysisData.profiles);
  const running = useAppStore(isAnalysisRunning);
  // Before there is a task the whole section is left out, heading included.
  if (tasks.length === 0) return null;

  // Failed and stopped tasks stay in the total but not in this count: of 3 tasks with 2 complete
  // and 1 failed, the finished run reads "完成 2 / 3 个预设". With a count of 0 there is no button to
  // the results.
  const completeCount = tasks.filter(({ status }) => status === "complete").length;
  const share = `${completeCount} / ${tasks.length}`;
  return (
    <AnalysisSection
      title="本次分析"
      meta={running ? `进行中 · 已完成 ${share}` : `完成 ${share} 个预设`}
      actions={
        !running &&
        completeCount > 0 && (
          <AppButton compact label="查看结果" tone="ghost" onPress={onShowResults} />
        )
      }
    >
      {tasks.map((task, index) => (
        <TaskRow
          key={task.profileId}
          task={task}
          title={profiles.find(({ id }) => id === task.profileId)?.name ?? "已删除的预设"}
          first={index === 0}
          disabled={disabled}
          onRetry={() => onRetry(task.profileId)}
        />
      ))}
    </AnalysisSection>
  );
}

interface TaskRowProps {
  readonly task: AnalysisTask;
  /**
   * Resolved by the parent, which puts a placeholder here when the preset has been deleted since
   * the run.
   */
  readonly title: string;
  readonly first: boolean;
  readonly disabled: boolean;
  readonly onRetry: () => void;
}

/**
 * The message is left out when it equals the status label, so the row does not say the same thing
 * twice. It is a live region just while the task runs, which keeps settled rows quiet for a screen
 * reader.
 */
function TaskRow({ task: { status, message }, title, first, disabled, onRetry }: TaskRowProps) {
  const { colors } = useTheme();
  const styles = useAnalysisStyles();
  // `color` is a key into the theme's colors, not a color itself, so the look follows the current
  // theme. A new status needs an entry in the table, or this destructuring fails.
  const { label, tone, icon, color } = STATUS_LOOKS[status];
  return (
    <View style={[styles.row, !first && styles.divider]}>
      <View style={styles.rowMain}>
        <View aria-hidden style={styles.statusIcon}>
          {icon ? (
            <AppIcon name={icon} size={17} color={colors[color]} />
          ) : (
            <ActivityIndicator size="small" color={colors[color]} />
          )}
        </View>
        <View style={styles.copy}>
          <View style={styles.titleLine}>
            <Text numberOfLines={1} style={styles.rowTitle}>
              {title}
            </Text>
            <AnalysisTag label={label} tone={tone} />
          </View>
          {message !== label && (
            <Text
              numberOfLines={3}
              aria-live={status === "running" ? "polite" : "off"}
              style={[styles.caption, status === "failed" && styles.progressError]}
            >
              {message}
            </Text>
          )}
        </View>
        {(status === "failed" || status === "cancelled") && (
          <AppButton
            compact
            label="重试"
            accessibilityLabel={`重试「${title}」`}
            tone="ghost"
            disabled={disabled}
            onPress={onRetry}
          />
        )}
      </View>
    </View>
  );
}
