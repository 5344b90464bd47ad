/*
 * Lists the stored analysis results, newest first, and counts those not yet saved to a library.
 * The records come straight from the app store; a row hands only its record's id to `onOpen`, and
 * the caller decides how to show it. With no results, a prompt takes the place of the rows.
 */
import { Pressable, Text, View } from "react-native";
import type { AnalysisRecord } from "@/domain/analysis/records";
import { outputLabel } from "@/ui/analysis/selection";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AnalysisEmpty, AnalysisSection } from "@/ui/analysis/widgets/section";
import { AnalysisTag } from "@/ui/analysis/widgets/tag";
import { useAppStore } from "@/ui/app-store";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useTheme } from "@/ui/theme/provider";
import { formatAnalysisTime, sourcesLabel } from "./labels";

export function AnalysisResultList({ onOpen }: { readonly onOpen: (recordId: string) => void }) {
  const results = useAppStore((app) => app.shortAnalysisData.results);
  if (results.length === 0) {
    return (
      <AnalysisSection title="分析结果">
        <AnalysisEmpty text="还没有分析结果。选择短篇和预设后开始分析，结果会保存在这里。" />
      </AnalysisSection>
    );
  }
  const unsavedCount = results.filter(({ saved }) => !saved).length;
  // The copy matters because `sort` works in place and the array belongs to the store.
  // `Date.parse` gives milliseconds, so a later `b` yields a positive difference and moves ahead
  // of `a`; records with equal times keep their stored order.
  const newestFirst = [...results].sort(
    (a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt),
  );
  return (
    <AnalysisSection
      title="分析结果"
      meta={`共 ${results.length} 份 · ${unsavedCount} 份待保存`}
      footnote="历史结果会一直保留；打开结果可编辑，并确认保存到素材库或技能库。"
    >
      {newestFirst.map((record, index) => (
        <ResultRow key={record.id} record={record} first={index === 0} onOpen={onOpen} />
      ))}
    </AnalysisSection>
  );
}

interface ResultRowProps {
  readonly record: AnalysisRecord;
  readonly first: boolean;
  readonly onOpen: (recordId: string) => void;
}

/**
 * The whole row is one button, and its label replaces the nested texts for a screen reader, so the
 * saved status has to be repeated in it.
 */
function ResultRow({ record, first, onOpen }: ResultRowProps) {
  const { colors } = useTheme();
  const styles = useAnalysisStyles();
  // The preset is the one kept in the record, not looked up among the stored presets, so the row
  // does not depend on that preset still being there.
  const { id, profile, result, createdAt, saved } = record;
  const status = saved ? "已保存" : "待保存";
  return (
    <View style={[styles.row, !first && styles.divider]}>
      <Pressable
        role="button"
        aria-label={`${result.name}，${profile.name}，${status}，打开详情`}
        onPress={() => onOpen(id)}
        style={({ pressed }) => [styles.rowMain, pressed && styles.pressed]}
      >
        <View style={styles.copy}>
          <View style={styles.titleLine}>
            <Text numberOfLines={1} style={styles.rowTitle}>
              {result.name}
            </Text>
            <AnalysisTag label={status} tone={saved ? "success" : "neutral"} />
          </View>
          <Text numberOfLines={1} style={styles.caption}>
            {`${profile.name} · ${outputLabel(profile.output)} · ${formatAnalysisTime(createdAt)}`}
          </Text>
          <Text numberOfLines={1} style={styles.faintCaption}>
            {sourcesLabel(record)}
          </Text>
        </View>
        <AppIcon name="chevron-right" size={16} color={colors.faint} />
      </Pressable>
    </View>
  );
}
