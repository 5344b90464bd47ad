/*
 * Shows the recorded token usage for a chosen time range. Choosing a range starts a load in the
 * store, and the dashboard, the pending flag and the error come back through selectors. A
 * dashboard is used only if it belongs to the chosen range, which decides between the figures and
 * the loading notice. The refresh button, the retry button and the handling of an unreadable
 * record all repeat the load for that range.
 */
import { useEffect, useState } from "react";
import { ActivityIndicator, ScrollView, Text, View } from "react-native";
import type { ModelUsageRange } from "@/domain/models/usage-dashboard";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { type Segment, SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { settingsPage } from "@/ui/settings/page";
import { SettingsScreen } from "@/ui/settings/screen";
import { UnreadableRecord } from "@/ui/settings/unreadable-record";
import { useTheme } from "@/ui/theme/provider";
import { ModelUsageSections } from "./sections";
import { useModelUsageStyles } from "./styles";

const RANGES: readonly Segment<ModelUsageRange>[] = [
  { value: "today", label: "今天" },
  { value: "7d", label: "近 7 天" },
  { value: "30d", label: "近 30 天" },
  { value: "all", label: "全部" },
];

/** The tokens that model calls on this device have used. */
export function ModelUsageScreen() {
  const { colors } = useTheme();
  const styles = useModelUsageStyles();
  // Local to the page, so each new visit starts with seven days.
  const [range, setRange] = useState<ModelUsageRange>("7d");
  // The store holds a single dashboard, that of whichever range was loaded last, not one per
  // range.
  const latest = useAppStore((app) => app.modelUsageDashboard);
  const pending = useAppStore((app) => app.modelUsagePending);
  const error = useAppStore((app) => app.modelUsageError);
  const loadModelUsage = useAppStore((app) => app.loadModelUsage);
  // Right after a change of range the store may still hold the old one's figures. With "30d"
  // chosen and a "7d" dashboard stored, this is null, so they are not shown under the wrong
  // heading. A reload of the same range keeps the current figures on screen, and just the button
  // shows progress.
  const dashboard = latest?.range === range ? latest : null;
  // The promise is dropped on purpose: results and errors are read from the store, not from the
  // call.
  const reload = () => void loadModelUsage(range);

  // Loads on opening and after each change of range. The void matters: React takes an effect's
  // return value as its cleanup function, and a promise is not one.
  useEffect(() => void loadModelUsage(range), [loadModelUsage, range]);

  return (
    <SettingsScreen title="用量">
      <ScrollView contentContainerStyle={settingsPage.content}>
        <View style={styles.intro}>
          <Text style={styles.note}>本机用量记录</Text>
          <Text role="heading" aria-level={2} style={styles.pageTitle}>
            模型用量
          </Text>
          <Text style={styles.introText}>
            {
              "查看本机模型调用的 Token、功能和模型分布。统计从此版本开始，Token 数以模型服务返回的数据为准；未提供用量的调用可能显示为 0。"
            }
          </Text>
        </View>
        <View style={styles.controls}>
          <SegmentedControl
            label="用量时间范围"
            options={RANGES}
            value={range}
            onChange={setRange}
          />
          <View style={styles.row}>
            <Text style={[styles.note, styles.rowStart]}>
              {dashboard
                ? `更新于 ${new Date(dashboard.generatedAt).toLocaleString("zh-CN")}`
                : "本机数据"}
            </Text>
            <AppButton
              compact
              label="刷新"
              icon="history"
              tone="secondary"
              loading={pending}
              style={styles.refresh}
              onPress={reload}
            />
          </View>
          {pending && !dashboard && (
            <View aria-live="polite" style={[styles.card, styles.row]}>
              <ActivityIndicator aria-hidden size="small" color={colors.muted} />
              <Text style={styles.note}>正在读取本机用量…</Text>
            </View>
          )}
          {error && (
            <View aria-live="polite" style={styles.card}>
              <Text style={[styles.title, styles.errorTitle]}>用量暂时无法读取</Text>
              <Text style={styles.note}>{error.message}</Text>
              <UnreadableRecord record="usage" onSetAside={reload} />
              <AppButton
                compact
                label="重试"
                tone="secondary"
                style={styles.retry}
                onPress={reload}
              />
            </View>
          )}
        </View>
        {dashboard && <ModelUsageSections dashboard={dashboard} />}
      </ScrollView>
    </SettingsScreen>
  );
}
