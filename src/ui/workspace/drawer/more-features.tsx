/*
 * Shows a group of features under a heading row that folds and unfolds them. One constant table
 * supplies both the rows and the type of their ids, and pressing a row hands its id to the parent,
 * which does the opening.
 */
import { useState } from "react";
import { StyleSheet, View } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { DrawerRow } from "./row";

const FEATURES = [
  {
    id: "short-analysis",
    icon: "archive",
    label: "短篇拆书分析",
    subtitle: "拆解剧情、人物与文风，确认后入库",
  },
  { id: "marketplace", icon: "globe", label: "技能广场", subtitle: "发现、下载和分享写作技能" },
  { id: "team-plaza", icon: "globe", label: "团队广场", subtitle: "发现、安装和分享智能体团队" },
  {
    id: "device-sync",
    icon: "archive",
    label: "双端同步",
    subtitle: "连接自己的网盘，手机电脑接着写",
  },
] as const;

/**
 * The union of the table's ids, kept literal by `as const`. An entry added there widens it, so the
 * receivers of onOpen have a new id to handle.
 */
export type DrawerFeature = (typeof FEATURES)[number]["id"];

interface WorkspaceDrawerMoreFeaturesProps {
  readonly onOpen: (feature: DrawerFeature) => void;
}

/**
 * `id` is split off as key and argument, while an entry's other fields are spread into DrawerRow
 * and so must be props it accepts.
 */
export function WorkspaceDrawerMoreFeatures({ onOpen }: WorkspaceDrawerMoreFeaturesProps) {
  const styles = useStyles();
  // Local state, so the list is unfolded again after a remount.
  const [expanded, setExpanded] = useState(true);
  return (
    <View style={styles.section}>
      <DrawerRow
        icon="more"
        label="更多功能"
        trailingIcon={expanded ? "chevron-down" : "chevron-right"}
        active={expanded}
        expanded={expanded}
        onPress={() => setExpanded(!expanded)}
      />
      {expanded && (
        <View role="group" aria-label="更多功能列表" style={styles.list}>
          {FEATURES.map(({ id, ...row }) => (
            <DrawerRow key={id} {...row} onPress={() => onOpen(id)} />
          ))}
        </View>
      )}
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    section: { paddingTop: spacing.xs, gap: spacing.xxs },
    list: {
      marginLeft: spacing.xl,
      borderLeftWidth: StyleSheet.hairlineWidth,
      borderLeftColor: colors.border,
    },
  }),
);
