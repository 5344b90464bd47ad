import { StyleSheet, Text, View } from "react-native";
import { agentLineDiff } from "@/domain/core/text/line-diff";
import { fontFamilies, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { agentDiffPreview, type DiffPreviewRow } from "./preview";

interface AgentInlineDiffProps {
  readonly before: string;
  readonly after: string;
}

/** A unified line diff of two texts. */
export function AgentInlineDiff({ before, after }: AgentInlineDiffProps) {
  const styles = useStyles();
  if (before === after) return <Text style={styles.note}>候选内容与当前内容一致。</Text>;

  const { rows, additions, deletions } = agentLineDiff(before, after);
  if (additions + deletions === 0) return <Text style={styles.note}>仅换行格式发生变化。</Text>;
  return (
    <View
      aria-label={`文件差异，新增 ${additions} 行，删除 ${deletions} 行`}
      role="group"
      style={styles.block}
    >
      <Text style={styles.legend}>文件差异 · + 新增 / − 删除</Text>
      {agentDiffPreview(rows).map((row) => (
        <PreviewRow key={row.key} row={row} />
      ))}
    </View>
  );
}

const MARKS = { added: "+", removed: "−", context: " " } as const;

function PreviewRow({ row }: { readonly row: DiffPreviewRow }) {
  const styles = useStyles();
  if (row.kind === "omission") {
    return <Text style={styles.omission}>{`… 省略 ${row.count} 行 …`}</Text>;
  }
  return (
    <View style={[styles.line, styles[row.kind]]}>
      <Text style={styles.lineNumber}>{row.afterLine ?? row.beforeLine}</Text>
      <Text style={[styles.mark, row.kind === "added" && styles.addedMark]}>{MARKS[row.kind]}</Text>
      <Text selectable style={styles.text}>
        {row.text || " "}
        {row.truncated && "…（本行过长，已截断预览）"}
      </Text>
    </View>
  );
}

const useStyles = themedStyles((colors) => {
  const code = { fontFamily: fontFamilies.code, fontSize: 11, lineHeight: 18 };
  return StyleSheet.create({
    note: { ...typography.caption, padding: spacing.md, color: colors.muted },
    block: { overflow: "hidden", borderRadius: radii.sm },
    legend: {
      ...typography.micro,
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xxs,
      color: colors.muted,
      backgroundColor: colors.infoSoft,
    },
    omission: {
      ...typography.micro,
      fontWeight: "400",
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xxs,
      color: colors.muted,
      backgroundColor: colors.surfaceMuted,
    },
    line: { flexDirection: "row", paddingRight: spacing.sm },
    added: { backgroundColor: colors.successSoft },
    removed: { backgroundColor: colors.dangerSoft },
    context: {},
    lineNumber: { ...code, width: 36, textAlign: "right", color: colors.faint },
    mark: { ...code, width: 20, textAlign: "center", color: colors.danger },
    addedMark: { color: colors.success },
    text: { ...code, flex: 1, color: colors.ink },
  });
});
