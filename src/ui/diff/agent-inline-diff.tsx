/*
 * Draws the difference between two texts as rows with a line number, a mark and the text. The
 * texts go through the line diff, then through the preview, which leaves out distant unchanged
 * lines. Only a first portion of the resulting rows is drawn, and a button adds more. Equal texts,
 * or texts without a changed line, give a short note instead.
 */
import { useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { agentLineDiff } from "@/domain/core/text/line-diff";
import { AppButton } from "@/ui/kit/controls/app-button";
import { fontFamilies, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { agentDiffPreview, type DiffPreviewRow } from "./preview";

interface AgentInlineDiffProps {
  readonly before: string;
  readonly after: string;
}

/** A chapter of 5,000 characters at once; drawing a far longer text would freeze a phone. */
const ROWS_PER_STEP = 200;

/** A unified line diff of two texts. Its prose is as large as the conversation's. */
export function AgentInlineDiff({ before, after }: AgentInlineDiffProps) {
  const styles = useStyles();
  const { fontSize, lineHeight } = useReadingTypography().conversation;
  // Counts preview rows, including those that stand for an omission. Of 450 rows, 200 are drawn
  // first and the button announces 250 more; one press makes it 400 and 50.
  const [shownCount, setShownCount] = useState(ROWS_PER_STEP);
  // Equal texts skip the diff altogether. The return has to stay below the hooks, which must run
  // in the same order on every render.
  if (before === after) return <Text style={styles.note}>候选内容与当前内容一致。</Text>;

  const { rows, additions, deletions } = agentLineDiff(before, after);
  // The texts differ here although no line was added or removed, which leaves the line endings.
  if (additions + deletions === 0) return <Text style={styles.note}>仅换行格式发生变化。</Text>;
  const preview = agentDiffPreview(rows);
  return (
    <View
      aria-label={`文件差异，新增 ${additions} 行，删除 ${deletions} 行`}
      role="group"
      style={styles.block}
    >
      <Text style={styles.legend}>文件差异 · + 新增 / − 删除</Text>
      {preview.slice(0, shownCount).map((row) => (
        <PreviewRow key={row.key} row={row} reading={{ fontSize, lineHeight }} />
      ))}
      {preview.length > shownCount && (
        <AppButton
          tone="ghost"
          label={`继续查看（还有 ${preview.length - shownCount} 行）`}
          onPress={() => setShownCount(shownCount + ROWS_PER_STEP)}
        />
      )}
    </View>
  );
}

/**
 * An unchanged line gets a space, so its mark column holds a character like the others.
 */
const MARKS = { added: "+", removed: "−", context: " " } as const;

interface PreviewRowProps {
  readonly row: DiffPreviewRow;
  readonly reading: { readonly fontSize: number; readonly lineHeight: number };
}

/**
 * Draws either the count of an omission or one line. The number, the mark and the text are given
 * the same line height so that they stay aligned beside each other.
 */
function PreviewRow({ row, reading }: PreviewRowProps) {
  const styles = useStyles();
  if (row.kind === "omission") {
    return <Text style={styles.omission}>{`… 省略 ${row.count} 行 …`}</Text>;
  }
  // The empty lines between paragraphs stay low.
  const { lineHeight } = row.text === "" ? styles.code : reading;
  // The number is that of the new text, and a row without one, such as a removed line, falls back
  // to the old. An empty line is drawn as a space, since an empty text element might have no
  // height. The reading size comes last in the style list and so overrides the small code size,
  // except on empty lines.
  return (
    <View style={[styles.line, styles[row.kind]]}>
      <Text style={[styles.code, styles.lineNumber, { lineHeight }]}>
        {row.afterLine ?? row.beforeLine}
      </Text>
      <Text
        style={[styles.code, styles.mark, row.kind === "added" && styles.addedMark, { lineHeight }]}
      >
        {MARKS[row.kind]}
      </Text>
      <Text selectable style={[styles.code, styles.text, row.text !== "" && reading]}>
        {row.text || " "}
        {row.truncated && "…（本行过长，已截断预览）"}
      </Text>
    </View>
  );
}

/**
 * The entries added, removed and context are looked up by the row's kind, so their names must
 * match it; context is empty but needed for that. A mark is red unless addedMark overrides it.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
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
    code: { fontFamily: fontFamilies.code, fontSize: 11, lineHeight: 18 },
    lineNumber: { width: 32, textAlign: "right", color: colors.faint },
    mark: { width: 16, textAlign: "center", color: colors.danger },
    addedMark: { color: colors.success },
    text: { flex: 1, color: colors.ink },
  }),
);
