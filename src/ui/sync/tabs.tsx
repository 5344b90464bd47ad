/*
 * Shows the sync sections as a wrapping row of buttons. The parent owns the current tab; a press
 * only reports the chosen one through `onChange`.
 */
import { View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useSyncStyles } from "./styles";

const TABS = [
  ["overview", "待同步"],
  ["content", "同步范围"],
  ["devices", "设备"],
  ["history", "历史与恢复"],
  ["connection", "连接设置"],
  ["initialize", "初始化本机"],
] as const;

/**
 * Derived from `TABS`, so a new pair there extends the type as well. This needs the `as const`,
 * without which the type would widen to plain `string`.
 */
export type SyncTab = (typeof TABS)[number][0];

interface SyncTabsProps {
  readonly current: SyncTab;
  readonly onChange: (tab: SyncTab) => void;
}

export function SyncTabs({ current, onChange }: SyncTabsProps) {
  const styles = useSyncStyles();
  return (
    <View style={styles.row}>
      {TABS.map(([tab, label]) => (
        <AppButton
          key={tab}
          compact
          label={label}
          accessibilityLabel={tab === current ? `${label}，当前页面` : label}
          tone={tab === current ? "secondary" : "ghost"}
          style={[styles.tab, tab === current && styles.tabSelected]}
          onPress={() => onChange(tab)}
        />
      ))}
    </View>
  );
}
