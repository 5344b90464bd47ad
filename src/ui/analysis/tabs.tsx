/*
 * Switches between the setup and the results of the analysis, with the state of the results in the
 * label of their tab. The current tab is held by the parent, which learns of a change through
 * onChange.
 */
import { StyleSheet, View } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { spacing } from "@/ui/theme/design-tokens";

export type AnalysisTab = "setup" | "results";

interface AnalysisTabsProps {
  readonly current: AnalysisTab;
  readonly onChange: (tab: AnalysisTab) => void;
}

export function AnalysisTabs({ current, onChange }: AnalysisTabsProps) {
  const results = useAppStore((app) => app.shortAnalysisData.results);
  const unsavedCount = results.filter(({ saved }) => !saved).length;
  // Unsaved results take precedence over the total: with 5 results of which 2 are unsaved the
  // label counts 2, and once all are saved it counts 5.
  const resultsLabel =
    unsavedCount > 0 ? `结果 · ${unsavedCount} 待保存` : `结果 · ${results.length}`;
  return (
    <View style={styles.tabs}>
      <SegmentedControl
        role="tablist"
        options={[
          { value: "setup", label: "新建分析" },
          { value: "results", label: resultsLabel },
        ]}
        value={current}
        onChange={onChange}
      />
    </View>
  );
}

const styles = StyleSheet.create({ tabs: { marginHorizontal: spacing.lg, marginTop: spacing.md } });
