import { Pressable, Text, View } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { useAnalysisStyles } from "./styles";

const TABS = ["setup", "results"] as const;

export type AnalysisTab = (typeof TABS)[number];

interface AnalysisTabsProps {
  readonly current: AnalysisTab;
  readonly onChange: (tab: AnalysisTab) => void;
}

export function AnalysisTabs({ current, onChange }: AnalysisTabsProps) {
  const styles = useAnalysisStyles();
  const results = useAppStore((app) => app.shortAnalysisData.results);
  const unsavedCount = results.filter(({ saved }) => !saved).length;
  const labels = {
    setup: "新建分析",
    results: unsavedCount > 0 ? `结果 · ${unsavedCount} 待保存` : `结果 · ${results.length}`,
  };
  return (
    <View role="tablist" style={styles.tabs}>
      {TABS.map((tab) => (
        <Pressable
          key={tab}
          role="tab"
          aria-selected={tab === current}
          hitSlop={4}
          onPress={() => onChange(tab)}
          style={({ pressed }) => [
            styles.tab,
            tab === current ? styles.selectedTab : pressed && styles.pressed,
          ]}
        >
          <Text
            numberOfLines={1}
            style={[styles.tabLabel, tab === current && styles.selectedTabLabel]}
          >
            {labels[tab]}
          </Text>
        </Pressable>
      ))}
    </View>
  );
}
