import { StyleSheet, Text, View } from "react-native";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { type ConversationApproval, orderedApprovals } from "./changes/approval";
import { ConversationChangeSummary } from "./changes/summary";
import { ConversationMessageActions, ConversationRemoteDetails } from "./footer";
import { AgentProcess } from "./process/agent-process";
import type { ProcessEvent } from "./process/events";
import { visibleResponse } from "./process/items";
import { type ProposalHost, remoteApprovals, workspaceApproval } from "./proposals/approvals";
import { messageTimestamp } from "./timestamp";

export interface AssistantMessageProps extends ProposalHost {
  readonly message: ChatMessage;
  /** The live events of the message's run, merged with those that the message stores. */
  readonly events?: readonly ProcessEvent[] | undefined;
  readonly proposals?: readonly AgentProposal[];
  /** How many referenced proposals have no details to show. */
  readonly missingProposalCount?: number;
  /** Changes that bring their own cards. */
  readonly approvals?: readonly ConversationApproval[] | undefined;
  /** Resolves to true when the message was copied. */
  readonly onCopyMessage?: ((messageId: string) => Promise<boolean>) | undefined;
}

/** A reply. Its proposals are in the process while it streams, and in the summary afterwards. */
export function AssistantMessage(props: AssistantMessageProps) {
  const styles = useStyles();
  const { message, events, missingProposalCount = 0, onCopyMessage } = props;
  const { id, status, content, createdAt, error, remote, proposalIds } = message;
  const approvals = useApprovals(props);
  const response = visibleResponse(message);
  const hasEnded = status !== "streaming";
  const hasChanges = approvals.length + proposalIds.length > 0;
  return (
    <View style={styles.reply}>
      <AgentProcess message={message} events={events} approvals={approvals} />
      {response !== "" && <MessageMarkdown content={response} />}
      {missingProposalCount > 0 && (
        <Text role="alert" style={styles.failed}>
          {`${missingProposalCount} 个提案详情暂时不可用。`}
        </Text>
      )}
      {status === "complete" && response.trim() === "" && !hasChanges && (
        <Text style={styles.failed}>模型没有返回内容，请重试或换一个模型。</Text>
      )}
      {status === "cancelled" && (
        <Text style={styles.stopped}>
          {error?.message ?? "已停止生成，你的要求仍会带入后续对话。"}
        </Text>
      )}
      {status === "error" && (
        <Text style={styles.failed}>{error?.message ?? "生成失败，部分内容已保留。"}</Text>
      )}
      {hasEnded && approvals.length > 0 && <ConversationChangeSummary approvals={approvals} />}
      {remote && <ConversationRemoteDetails remote={remote} />}
      {hasEnded && content !== "" && (
        <ConversationMessageActions
          key={id} // a recycled row must not show another reply as copied
          timestamp={messageTimestamp(createdAt, remote)}
          onCopy={onCopyMessage && (() => onCopyMessage(id))}
        />
      )}
    </View>
  );
}

/** Depends on nothing that streamed text changes, so the cards do not render with every batch. */
function useApprovals({
  message: { id, createdAt, remote },
  approvals,
  proposals,
  isRunning,
  proposalActionIds,
  projectTitleById,
  onApproveProposal,
  onRejectProposal,
  onRetryProposal,
  onDiscardProposal,
  onOpenProposalTarget,
}: AssistantMessageProps): readonly ConversationApproval[] {
  "use memo"; // it calls no hook, so the compiler would otherwise pass it over
  const host = {
    isRunning,
    proposalActionIds,
    projectTitleById,
    onApproveProposal,
    onRejectProposal,
    onRetryProposal,
    onDiscardProposal,
    onOpenProposalTarget,
  };
  return orderedApprovals([
    ...(approvals ?? []),
    ...(remote ? remoteApprovals(id, createdAt, remote) : []),
    ...(proposals ?? []).map((proposal) => workspaceApproval(id, proposal, host)),
  ]);
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    reply: { gap: spacing.sm },
    stopped: { ...typography.caption, color: colors.faint },
    failed: { ...typography.caption, color: colors.danger },
  }),
);
