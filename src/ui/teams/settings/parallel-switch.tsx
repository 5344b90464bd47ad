import { useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { SUBAGENT_PARALLEL_MAX_CONCURRENCY } from "@/domain/teams/teams";
import { SettingsToggle } from "@/ui/kit/controls/settings-toggle";
import { spacing } from "@/ui/theme/design-tokens";
import { TeamHeading } from "./heading";
import { useTeamStyles } from "./styles";

const PARALLEL_SWITCH_COPY = {
  section: "团队设置",
  title: "并行运行子智能体",
  description: `对整个团队生效：主智能体一次委派多个互不依赖的子任务时，最多同时运行 ${SUBAGENT_PARALLEL_MAX_CONCURRENCY} 个，等全部完成后再继续。`,
  detail:
    "并行子任务对作品的写入由系统逐个执行，同一对象的先后由主智能体安排；Token 消耗会随并行数增加。",
} as const;

interface TeamParallelSwitchProps {
  readonly value: boolean;
  readonly busy: boolean;
  readonly onChange: (value: boolean) => void;
}

export function TeamParallelSwitch({ value, busy, onChange }: TeamParallelSwitchProps) {
  const styles = useTeamStyles();
  const [focused, setFocused] = useState(false);
  const { section, title, description, detail } = PARALLEL_SWITCH_COPY;
  return (
    <View role="group" aria-label={section} style={[styles.card, styles.cardBody]}>
      <TeamHeading title={section} />
      <Pressable
        role="switch"
        aria-label={title}
        accessibilityHint={description}
        aria-checked={value}
        aria-busy={busy}
        disabled={busy}
        onPress={() => onChange(!value)}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        style={({ pressed }) => [
          styles.headingRow,
          styles.focusable,
          layout.row,
          focused && styles.focused,
          pressed && !busy && styles.pressed,
        ]}
      >
        <View style={layout.texts}>
          <Text style={styles.label}>{title}</Text>
          <Text style={styles.text}>{description}</Text>
          <Text style={styles.text}>{detail}</Text>
        </View>
        <SettingsToggle value={value} />
      </Pressable>
    </View>
  );
}

const layout = StyleSheet.create({
  row: { marginHorizontal: -spacing.xs, padding: spacing.xs },
  texts: { flex: 1, gap: spacing.xxs },
});
