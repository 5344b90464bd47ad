import type { ConversationSyncRemote } from "@/domain/conversation/sync-remote";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { type ConversationApproval, REVIEW_LABELS } from "@/ui/messages/changes/approval";
import { AgentProposalCard, type DecideProposal } from "./card";
import { createAgentProposalCardModel, UNTITLED_PROJECT } from "./card-model";
import { workspaceFileChange } from "./file-change";
import { remoteProposalCardModel } from "./remote-model";

/** What the screen around a message gives to the cards of its proposals. */
export interface ProposalHost {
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
  const model = createAgentProposalCardModel(proposal, { projectLabel });
  const documentLabels = new Set(model.documentPreviews.map(({ documentLabel }) => documentLabel));
  const busy = host.proposalActionIds?.includes(proposal.id) ?? false;
  const actions = {
    onApprove: host.onApproveProposal,
    onReject: host.onRejectProposal,
    onRetry: host.onRetryProposal,
    onDiscard: host.onDiscardProposal,
    onOpenTarget: () => host.onOpenProposalTarget(proposal),
  };
  return {
    id: `workspace:${messageId}:${proposal.id}`,
    createdAt: proposal.createdAt,
    title: [...documentLabels].join("、") || model.objectLabel,
    change: workspaceFileChange(proposal, model),
    statusLabel: REVIEW_LABELS[model.discarded ? "discarded" : proposal.status],
    toolCallIds: proposal.toolCallIds,
    render: (options) => (
      <AgentProposalCard model={model} actions={actions} busy={busy} embedded={options?.embedded} />
    ),
  };
}

/** The proposals of a message from another device. They have no time but the message's. */
export function remoteApprovals(
  messageId: string,
  createdAt: string,
  { device, proposals = [] }: ConversationSyncRemote,
): readonly ConversationApproval[] {
  return proposals.map((proposal) => {
    const model = remoteProposalCardModel(proposal, device);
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
