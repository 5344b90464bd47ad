/*
 * A card with one switch for running a team's sub-agents in parallel, next to the text that
 * explains the effect. It keeps no state: value comes from the parent, and a flip goes back
 * through onChange.
 */
import { StyleSheet, Text, View } from "react-native";
import { SUBAGENT_PARALLEL_MAX_CONCURRENCY } from "@/domain/teams/profile";
import { SwitchRow } from "@/ui/kit/controls/switch-row";
import { spacing } from "@/ui/theme/design-tokens";
import { TeamHeading } from "./heading";
import { useTeamStyles } from "./styles";

/**
 * The limit is filled in from the domain's constant, so the text can't fall behind it. Title and
 * description serve twice, as visible text and as the switch's accessibility label and hint.
 */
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
  const { section, title, description, detail } = PARALLEL_SWITCH_COPY;
  return (
    <View role="group" aria-label={section} style={[styles.card, styles.cardBody]}>
      <TeamHeading title={section} />
      <SwitchRow
        accessibilityLabel={title}
        accessibilityHint={description}
        value={value}
        busy={busy}
        onChange={onChange}
        style={layout.row}
      >
        <View style={layout.texts}>
          <Text style={styles.label}>{title}</Text>
          <Text style={styles.text}>{description}</Text>
          <Text style={styles.text}>{detail}</Text>
        </View>
      </SwitchRow>
    </View>
  );
}

/**
 * The negative margin cancels the padding at the sides, so the text stays in line with the heading
 * while the row itself reaches spacing.xs further out on the left and right.
 */
const layout = StyleSheet.create({
  row: { marginHorizontal: -spacing.xs, padding: spacing.xs },
  texts: { flex: 1, gap: spacing.xxs },
});
