/*
 * Turns proposals into approvals of one common shape, whether they were made in this workspace or
 * came with a message from another device. Each approval is built from a card model, which
 * supplies its status label and is kept by the render function for drawing the card later. Local
 * cards get the host's actions, while remote ones are drawn without any. Model and busy state are
 * taken when the approval is built, so a change in the host shows only after building it again.
 */
import type { ConversationSyncRemote } from "@/domain/conversation/sync-remote";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { type ConversationApproval, REVIEW_LABELS } from "@/ui/messages/changes/approval";
import { AgentProposalCard, type DecideProposal } from "./card";
import {
  type AgentProposalCardModel,
  createAgentProposalCardModel,
  SUPERSEDED_MESSAGE,
  UNTITLED_PROJECT,
} from "./card-model";
import { workspaceFileChange } from "./file-change";
import { remoteProposalCardModel } from "./remote-model";

/** What the screen around a message gives to the cards of its proposals. */
export interface ProposalHost {
  /** The run that made the proposals is still going, and saves them under automatic approval. */
  readonly isRunning?: boolean | undefined;
  /** The proposals with a decision in progress. */
  readonly proposalActionIds?: readonly string[] | undefined;
  readonly projectTitleById?: ReadonlyMap<string, string> | undefined;
  readonly onApproveProposal: DecideProposal;
  readonly onRejectProposal: DecideProposal;
  readonly onRetryProposal: DecideProposal;
  readonly onDiscardProposal?: DecideProposal | undefined;
  readonly onOpenProposalTarget: (proposal: AgentProposal) => void;
}

export function workspaceApproval(
  messageId: string,
  proposal: AgentProposal,
  host: ProposalHost,
): ConversationApproval {
  const projectLabel = host.projectTitleById?.get(proposal.projectId) ?? UNTITLED_PROJECT;
  const isRunning = host.isRunning ?? false;
  const model = createAgentProposalCardModel(proposal, { projectLabel, isRunning });
  // Without a list of decisions in progress, no card is busy.
  const busy = host.proposalActionIds?.includes(proposal.id) ?? false;
  const actions = {
    onApprove: host.onApproveProposal,
    onReject: host.onRejectProposal,
    onRetry: host.onRetryProposal,
    onDiscard: host.onDiscardProposal,
    // The host needs the whole proposal to open its target, so it is bound here.
    onOpenTarget: () => host.onOpenProposalTarget(proposal),
  };
  // The prefix and the message id keep this id apart from that of a remote proposal with the same
  // id.
  return {
    id: `workspace:${messageId}:${proposal.id}`,
    createdAt: proposal.createdAt,
    title: model.title,
    change: workspaceFileChange(proposal, model),
    statusLabel: REVIEW_LABELS[reviewState(model)],
    toolCallIds: proposal.toolCallIds,
    render: (options) => (
      <AgentProposalCard model={model} actions={actions} busy={busy} embedded={options?.embedded} />
    ),
  };
}

/**
 * Two states are missing from the status. A discarded change can still read "applied", so that
 * flag is tested first, and a superseded one is told from an ordinary rejection only by its
 * message.
 */
function reviewState({ status, statusMessage, discarded }: AgentProposalCardModel) {
  if (discarded) return "discarded";
  return statusMessage === SUPERSEDED_MESSAGE ? "superseded" : status;
}

/** The proposals of a message from another device. They have no time but the message's. */
export function remoteApprovals(
  messageId: string,
  createdAt: string,
  { device, proposals = [] }: ConversationSyncRemote,
): readonly ConversationApproval[] {
  // A message without proposals gives an empty list, through the default above.
  return proposals.map((proposal) => {
    const model = remoteProposalCardModel(proposal, device);
    // The model's own status label wins, and the shared wording for its status is the fallback.
    // The tool call ids stay empty, so nothing links this approval to a call.
    return {
      id: `remote:${messageId}:${proposal.id}`,
      createdAt,
      title: proposal.title,
      statusLabel: model.statusLabel ?? REVIEW_LABELS[model.status],
      toolCallIds: [],
      render: (options) => <AgentProposalCard model={model} embedded={options?.embedded} />,
    };
  });
}
