/*
 * Turns a proposal synced from another device into the model of a read-only card. The status picks
 * the wording, and what the remote record does not carry, such as previews or a project name, gets
 * a neutral value.
 */
import type { ConversationSyncRemote } from "@/domain/conversation/sync-remote";
import { pendingElsewhereLabel, REVIEW_LABELS } from "@/ui/messages/changes/approval";
import { type AgentProposalCardModel, UNTITLED_CHANGE, UNTITLED_PROJECT } from "./card-model";

export type RemoteProposal = NonNullable<ConversationSyncRemote["proposals"]>[number];

/** The card of a proposal that only the device which made it can decide. */
export function remoteProposalCardModel(
  { id, title, summary, status, additions, deletions }: RemoteProposal,
  device: string,
): AgentProposalCardModel {
  // An empty title falls through to the summary as well, since `||` skips empty strings.
  const label = title || summary || UNTITLED_CHANGE;
  // Both decided states become "applied". A discarded proposal is told apart only by its status
  // label, so the two must be set together.
  return {
    proposalId: id,
    proposalRevision: 0,
    status: status === "accepted" || status === "discarded" ? "applied" : status,
    ...(status === "pending" && { statusLabel: pendingElsewhereLabel(device) }),
    ...(status === "discarded" && { statusLabel: REVIEW_LABELS.discarded }),
    statusMessage:
      status === "pending"
        ? `这个提案只能在${device}上审核。`
        : `这是${device}上的处理结果，这里只能查看。`,
    objectLabel: label,
    title: label,
    projectLabel: UNTITLED_PROJECT,
    targetLabel: label,
    summary,
    impactLines: additions + deletions > 0 ? [`变更 +${additions} −${deletions}`] : [],
    losesTexts: false,
    documentPreviews: [],
    initializedDocumentLabels: [],
  };
}
