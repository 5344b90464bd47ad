/*
 * Shows the changes of a proposal as a list of diffs, revealed a few at a time. A card on its own
 * puts the list behind a toggle whose state belongs to the conversation's disclosure store, while
 * an embedded one renders it directly with inline diffs. The list itself remembers how many
 * previews are shown, and each preview gets its own disclosure scope, so that one can be opened
 * without affecting its neighbours.
 */
import { type ReactNode, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { AgentInlineDiff } from "@/ui/diff/agent-inline-diff";
import { AgentProposalDiff } from "@/ui/diff/agent-proposal-diff";
import { AppButton } from "@/ui/kit/controls/app-button";
import { ConversationDisclosureScope, useConversationDisclosure } from "@/ui/kit/disclosure";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { AgentProposalDocumentPreview } from "./record-previews";

interface AgentProposalPreviewsProps {
  readonly previews: readonly AgentProposalDocumentPreview[];
  readonly initializedDocumentLabels: readonly string[];
  readonly embedded: boolean;
  /** Until the author folds it. */
  readonly startsOpen: boolean;
  /** Shown first in the list. */
  readonly children: ReactNode;
}

/** A proposal may write 10,000 documents, and each diff begins with up to 200 rows. */
const PREVIEWS_PER_STEP = 5;

/** The change list of a card: always shown when embedded, otherwise behind a toggle. */
export function AgentProposalPreviews(props: AgentProposalPreviewsProps) {
  const styles = useStyles();
  const { previews, initializedDocumentLabels, embedded, startsOpen, children } = props;
  // Called before the early returns, as hooks must run in the same order on each render, even
  // though an embedded list ignores the result.
  const [expanded, setExpanded] = useConversationDisclosure("previews", startsOpen);
  // The card passes `false` as children when there are no review details, so a proposal without
  // previews or companions then shows nothing, not even a toggle.
  if (previews.length + initializedDocumentLabels.length === 0 && !children) return null;
  if (embedded) return <ChangeList {...props} />;
  return (
    <View style={styles.toggled}>
      <AppButton
        tone="ghost"
        label={expanded ? "收起变更" : "查看变更"}
        icon={expanded ? "chevron-up" : "chevron-down"}
        expanded={expanded}
        onPress={() => setExpanded(!expanded)}
      />
      {expanded && <ChangeList {...props} />}
    </View>
  );
}

function ChangeList({
  previews,
  initializedDocumentLabels: initialized,
  embedded,
  children,
}: AgentProposalPreviewsProps) {
  const styles = useStyles();
  // The count lives in this component, which folding unmounts, so reopening starts again at five.
  // With 12 previews the button first reports 7 remaining, then 2, and disappears after the second
  // press.
  const [shownCount, setShownCount] = useState(PREVIEWS_PER_STEP);
  // The bottom padding is left out when the list has windowed diffs and no closing note about
  // companion documents; in the other cases it is added.
  const endsInWindow = !embedded && previews.length > 0 && initialized.length === 0;
  // Both components take the same props, so the list below needs no further branch.
  const Preview = embedded ? InlinePreview : WindowedPreview;
  return (
    <View style={[styles.list, !endsInWindow && styles.padded]}>
      {children}
      {previews.slice(0, shownCount).map((preview) => (
        <ConversationDisclosureScope key={preview.documentId} id={preview.documentId}>
          <Preview preview={preview} labelled={previews.length > 1} />
        </ConversationDisclosureScope>
      ))}
      {previews.length > shownCount && (
        <AppButton
          tone="ghost"
          label={`继续查看（还有 ${previews.length - shownCount} 项）`}
          onPress={() => setShownCount(shownCount + PREVIEWS_PER_STEP)}
        />
      )}
      {initialized.length > 0 && (
        <Text style={styles.initialized}>
          {`同时初始化 ${initialized.length} 份配套文档（空白或仅含标题）：${initialized.join("、")}。`}
        </Text>
      )}
    </View>
  );
}

interface PreviewProps {
  readonly preview: AgentProposalDocumentPreview;
  /**
   * True when the proposal has more than one preview in total, including those not yet revealed,
   * so labels do not change as more are shown.
   */
  readonly labelled: boolean;
}

/**
 * A lone diff gets no caption.
 */
function InlinePreview({ preview, labelled }: PreviewProps) {
  const styles = useStyles();
  return (
    <View style={styles.inline}>
      {labelled && <Text style={styles.caption}>{preview.documentLabel}</Text>}
      <AgentInlineDiff before={preview.before} after={preview.after} />
    </View>
  );
}

/**
 * The title is passed even for a lone preview; `labelled` only decides whether the diff gets a
 * disclosure of its own, since a single one already sits behind the card's toggle.
 */
function WindowedPreview({ preview, labelled }: PreviewProps) {
  return (
    <AgentProposalDiff
      embedded
      before={preview.before}
      after={preview.after}
      title={`查看差异 · ${preview.documentLabel}`}
      disclosure={labelled}
    />
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    toggled: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.borderSoft },
    list: { gap: spacing.sm },
    padded: { paddingBottom: spacing.md },
    inline: { gap: spacing.xxs, paddingHorizontal: spacing.md },
    caption: { ...typography.caption, color: colors.muted },
    initialized: {
      ...typography.caption,
      fontWeight: "400",
      paddingHorizontal: spacing.md,
      color: colors.faint,
    },
  }),
);
