/*
 * Renders a card for a list of approvals: a heading with the totals and the review status, and
 * below it a row per change that opens to the approval's own view. `conversationFileChanges` works
 * out rows, totals and tone again on each render, so the card keeps no copy that could go stale.
 * What is open is held through `useConversationDisclosure`, and each row sits in a scope named
 * after its key, so the rows can share one disclosure name.
 */
import { StyleSheet, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { ConversationDisclosureScope, useConversationDisclosure } from "@/ui/kit/disclosure";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { type ConversationApproval, REVIEW_LABELS } from "./approval";
import { conversationFileChanges, describeLineCounts, type FileChangeRow } from "./file-changes";
import { FileChangeHeading, FileChangeStats } from "./heading";

const ROWS_AT_FIRST = 5;

/**
 * Leads from a tone to the name of a theme colour, not to the colour itself, so a pill follows the
 * theme. `as const` keeps the values as literal names, which lets them index `colors`.
 */
const PILL_BACKGROUNDS = {
  success: "successSoft",
  danger: "dangerSoft",
  info: "surfaceMuted",
  muted: "surfaceMuted",
} as const;

/** The changes of a finished reply, with their line counts and the state of their review. */
export function ConversationChangeSummary({
  approvals,
}: {
  readonly approvals: readonly ConversationApproval[];
}) {
  const { colors } = useTheme();
  const styles = useStyles();
  const [expanded, setExpanded] = useConversationDisclosure("file-changes", true);
  const [showsAll, setShowsAll] = useConversationDisclosure("file-changes-all");
  // What is left in `counts` after the named fields are taken out goes both to the spoken detail
  // and to the visible numbers, so the two agree.
  const { rows, fileCount, pending, tone, status, ...counts } = conversationFileChanges(approvals);
  // While a change is pending the list stays at full length, so nothing that waits is hidden
  // behind the button. With 8 rows and none pending, 5 show and the button offers the other 3;
  // with exactly 5 there is no button.
  const canShorten = pending === 0 && rows.length > ROWS_AT_FIRST;
  const shownRows = canShorten && !showsAll ? rows.slice(0, ROWS_AT_FIRST) : rows;
  // The title speaks of files only when the file count equals the row count. With 4 rows over 3
  // files it counts 4 changes instead.
  return (
    <View style={styles.card}>
      <FileChangeHeading
        summary
        title={fileCount === rows.length ? `修改了 ${fileCount} 个文件` : `${rows.length} 项变更`}
        detail={`${status}，${describeLineCounts(counts)}`}
        expanded={expanded}
        onPress={() => setExpanded(!expanded)}
      >
        <FileChangeStats {...counts} />
        <Text aria-live="polite" style={[styles.status, { color: colors[tone] }]}>
          {`● ${status}`}
        </Text>
      </FileChangeHeading>
      {expanded &&
        shownRows.map((row) => (
          <ConversationDisclosureScope key={row.key} id={`file-change:${row.key}`}>
            <ChangeRow row={row} />
          </ConversationDisclosureScope>
        ))}
      {expanded && canShorten && (
        <View style={styles.row}>
          <AppButton
            tone="ghost"
            label={showsAll ? "收起更多变更" : `展开其余 ${rows.length - ROWS_AT_FIRST} 项变更`}
            expanded={showsAll}
            onPress={() => setShowsAll(!showsAll)}
          />
        </View>
      )}
    </View>
  );
}

/**
 * Calls the approval's `render` only while the row is open, so a closed row costs no more than its
 * heading. An empty title or label gets a general text in the heading, and an empty label also
 * leaves out the pill.
 */
function ChangeRow({ row }: { readonly row: FileChangeRow }) {
  const { colors } = useTheme();
  const styles = useStyles();
  const [expanded, setExpanded] = useConversationDisclosure("change-row");
  const { id, title, statusLabel, change, render } = row.approval;
  // The tone of the change wins. Without one, the applied label gives success and other labels are
  // muted.
  const tone = change?.tone ?? (statusLabel === REVIEW_LABELS.applied ? "success" : "muted");
  return (
    <View style={styles.row}>
      <FileChangeHeading
        title={title || "查看修改详情"}
        detail={`${statusLabel || "修改详情"}，${describeLineCounts(row)}`}
        file={Boolean(change?.fileIds.length)}
        expanded={expanded}
        onPress={() => setExpanded(!expanded)}
      >
        <FileChangeStats additions={row.additions} deletions={row.deletions} />
        {Boolean(statusLabel) && (
          <View style={[styles.pill, { backgroundColor: colors[PILL_BACKGROUNDS[tone]] }]}>
            <Text style={[styles.status, { color: colors[tone] }]}>{statusLabel}</Text>
          </View>
        )}
      </FileChangeHeading>
      {expanded && (
        <View style={[styles.row, styles.details]}>
          <ConversationDisclosureScope absolute id={`approval:${id}`}>
            {render({ embedded: true })}
          </ConversationDisclosureScope>
        </View>
      )}
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    card: {
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    status: { ...typography.micro, flexShrink: 1 },
    row: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.borderSoft },
    pill: {
      flexShrink: 1,
      paddingHorizontal: spacing.sm,
      paddingVertical: 3,
      borderRadius: radii.round,
    },
    details: { backgroundColor: colors.canvas },
  }),
);
