/*
 * Draws one library proposal with its summary, its diff and the buttons that its status allows.
 * The status picks the labels and the footer, while the tone and the diff texts come from the
 * file-change helpers. The card changes nothing itself: a press goes out through onDecide or
 * onOpen, and the outcome comes back as a new proposal. It has two layouts, a card of its own with
 * a header and a plain one inside a summary row.
 */
import { Text, View } from "react-native";
import { isLibraryPending, isRunActive } from "@/application/busy-flags";
import type { LibraryDecision } from "@/application/libraries/decisions";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { useAppStore } from "@/ui/app-store";
import { AgentInlineDiff } from "@/ui/diff/agent-inline-diff";
import { AgentProposalDiff } from "@/ui/diff/agent-proposal-diff";
import { AppButton } from "@/ui/kit/controls/app-button";
import { ProposalCardHeader, useProposalCardStyles } from "@/ui/messages/proposals/card";
import { useConfirmUndo } from "@/ui/messages/use-confirm-undo";
import { libraryFileChange, libraryPreview } from "./file-change";

export interface LibraryCardActions {
  /**
   * Receives "approve" for the first acceptance, the renewed confirmation and the save retry
   * alike; the proposal's status tells them apart.
   */
  readonly onDecide: (decision: LibraryDecision) => void;
  readonly onOpen: (selection: LibrarySelection) => void;
}

interface LibraryProposalCardProps extends LibraryCardActions {
  readonly proposal: LibraryProposal;
  /** Inside a row of the change summary: no header, and an inline diff that always shows. */
  readonly embedded?: boolean | undefined;
}

/**
 * Has one key more than the statuses: "discarded" is derived from discardedAt, since an undone
 * proposal keeps its status.
 */
const STATUS_LABELS = {
  pending: "待审批",
  accepted: "已接受",
  rejected: "已拒绝",
  conflict: "内容已变化",
  error: "保存失败",
  discarded: "已撤销",
} as const;

/** Only what is accepted or rejected is settled: a chat can't be rewritten while anything else is in it. */
const DECISION_LABELS: Partial<Record<LibraryProposal["status"], string>> = {
  pending: "接受",
  conflict: "重新确认",
  error: "重试保存",
};

/** One change of a library, with the decisions that its status allows. */
export function LibraryProposalCard({
  proposal,
  embedded = false,
  onDecide,
  onOpen,
}: LibraryProposalCardProps) {
  const styles = useProposalCardStyles();
  const confirmUndo = useConfirmUndo();
  const busy = useAppStore(isLibraryPending);
  const isRunning = useAppStore(isRunActive);
  const { mutation, status, statusMessage, undoSnapshot, discardedAt } = proposal;
  // discardedAt comes first, so a proposal that was accepted and then undone reads 已撤销, not 已接受.
  const statusLabel = STATUS_LABELS[discardedAt ? "discarded" : status];
  const { tone } = libraryFileChange(proposal);
  const preview = libraryPreview(proposal);
  // Null leaves out the button that opens the file.
  const target = targetOf(proposal);
  // An accepted proposal has no decision label either, so emptying its message removes the whole
  // footer. A rejected one with a message keeps the footer, but without buttons.
  const message = status === "accepted" ? "" : statusMessage;
  const decisionLabel = DECISION_LABELS[status];
  // Shared by the open and undo buttons, which also wait for an active run to end. The accept and
  // reject buttons below wait just for a pending library operation, so a proposal can be decided
  // while the run goes on.
  const ghost = {
    compact: true,
    tone: "ghost",
    style: styles.ghost,
    disabled: busy || isRunning,
  } as const;

  // Undo needs three things: an accepted status, a snapshot to go back to, and no earlier undo. It
  // asks first, and onDecide is called just when the answer is yes.
  return (
    <View
      role="group"
      aria-label={`资料库修改提案，${mutation.title}，${statusLabel}`}
      style={embedded ? styles.embedded : [styles.card, tone === "danger" && styles.failedCard]}
    >
      {!embedded && (
        <ProposalCardHeader
          title={mutation.title}
          statusLabel={statusLabel}
          tone={tone}
          liveMode="polite"
        />
      )}
      <View style={styles.section}>
        <Text style={styles.summary}>{mutation.summary}</Text>
        <View style={styles.buttons}>
          {target && (
            <AppButton {...ghost} icon="file" label="跳转文件" onPress={() => onOpen(target)} />
          )}
          {status === "accepted" && undoSnapshot && !discardedAt && (
            <AppButton
              {...ghost}
              icon="undo"
              label="撤销修改"
              onPress={() => void confirmUndo().then((undoes) => undoes && onDecide("discard"))}
            />
          )}
        </View>
      </View>
      {embedded ? (
        <AgentInlineDiff {...preview} />
      ) : (
        <AgentProposalDiff embedded title="修改预览" {...preview} />
      )}
      {(message !== "" || decisionLabel) && (
        <View style={[styles.section, styles.footer]}>
          <Text style={[styles.message, tone === "danger" && styles.failedMessage]}>{message}</Text>
          {decisionLabel && (
            <View style={styles.buttons}>
              <AppButton
                compact
                tone="secondary"
                label="拒绝"
                disabled={busy}
                onPress={() => onDecide("reject")}
              />
              <AppButton
                compact
                label={decisionLabel}
                loading={busy}
                onPress={() => onDecide("approve")}
              />
            </View>
          )}
        </View>
      )}
    </View>
  );
}

/** The changed document; null for an entry that is not created yet. */
function targetOf({ mutation, createdEntryId }: LibraryProposal): LibrarySelection | null {
  const { domain, libraryId } = mutation;
  // The overview belongs to the library itself, so its selection has a null entryId.
  if (mutation.operation === "edit-overview") return { domain, libraryId, entryId: null };
  // An edit names its entry, but a create learns the id from createdEntryId. Until that is set the
  // id is undefined and the result is null, so a pending create offers nothing to open.
  const entryId = mutation.operation === "edit" ? mutation.entryId : createdEntryId;
  return entryId === undefined ? null : { domain, libraryId, entryId };
}
