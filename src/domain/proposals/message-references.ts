import { isSettledLibraryProposal, type LibraryProposal } from "@/domain/catalog/library/proposal";
import { type ChatMessage, capProposals } from "@/domain/conversation/chat-message";
import {
  type Conversation,
  type ConversationSession,
  isRead,
} from "@/domain/conversation/conversation";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { type AgentProposal, isActiveProposalStatus } from "./proposal";

type ProposalOrigin = Pick<
  AgentProposal,
  "assistantMessageId" | "runId" | "projectId" | "workspaceType"
>;

/** The reply that staged a proposal, if its session was read. */
export function proposalAssistantMessage(
  conversation: Conversation,
  proposal: ProposalOrigin,
): ChatMessage | undefined {
  const [message, duplicate] = allConversationMessages(conversation).filter(
    ({ id }) => id === proposal.assistantMessageId,
  );
  if (duplicate || message?.role !== "assistant" || message.runId !== proposal.runId) {
    return undefined;
  }
  const work = message.generationTarget ?? proposal;
  const isSameWork =
    work.projectId === proposal.projectId && work.workspaceType === proposal.workspaceType;
  return isSameWork ? message : undefined;
}

/** Adds proposal ids to the reply that staged a proposal. */
export function referenceProposalsInConversation(
  conversation: Conversation,
  proposal: ProposalOrigin,
  proposalIds: readonly string[],
  updatedAt = conversation.updatedAt,
): Conversation {
  const message = proposalAssistantMessage(conversation, proposal);
  if (!message) throw new Error("提案对应的助手消息不存在或运行身份不匹配。");
  // One id over the limit would make the conversation unsavable; a proposal names its reply anyway.
  const ids = new Set([...message.proposalIds, ...proposalIds]);
  const referencing = { ...message, proposalIds: capProposals(ids) };
  const replacedIn = (messages: readonly ChatMessage[]) =>
    messages.map((other) => (other === message ? referencing : other));
  const { messages, history } = conversation;
  return {
    ...conversation,
    updatedAt,
    messages: messages.includes(message) ? replacedIn(messages) : messages,
    history: history.map((session) =>
      isRead(session) && session.messages.includes(message)
        ? { ...session, messages: replacedIn(session.messages), updatedAt }
        : session,
    ),
  };
}

const RESTORED_REPLY =
  "原来的对话已损坏，这条回复的文字没有保留。它提出的修改还在，仍可以接受或拒绝。";

/** A new conversation with a reply for each undecided one of the proposals, whose own are gone. */
export function withRestoredReplies(
  conversation: Conversation,
  proposals: readonly AgentProposal[],
): Conversation {
  const known = new Set(allConversationMessages(conversation).map(({ id }) => id));
  const lost = proposals.filter(
    ({ status, assistantMessageId }) =>
      isActiveProposalStatus(status) && !known.has(assistantMessageId),
  );
  if (lost.length === 0) return conversation;
  const restored = new Map<string, ChatMessage>();
  for (const proposal of lost) {
    const reply = restored.get(proposal.assistantMessageId) ?? restoredReply(proposal);
    const proposalIds = capProposals([...reply.proposalIds, proposal.id]);
    restored.set(reply.id, { ...reply, proposalIds });
  }
  return { ...conversation, messages: [...restored.values(), ...conversation.messages] };
}

/**
 * A new conversation of a library, in which the undecided proposals have replies to stand in. A session
 * only shows its own proposals, so each of theirs comes back; the newest is open.
 */
export function withRestoredSessions(
  conversation: Conversation,
  proposals: readonly LibraryProposal[],
): Conversation {
  const sessions = new Map<string, ConversationSession>();
  for (const proposal of proposals) {
    const { sessionId: id, createdAt, updatedAt } = proposal;
    if (isSettledLibraryProposal(proposal)) continue;
    const { selectedModelId } = conversation;
    const session = sessions.get(id) ?? { id, selectedModelId, messages: [], createdAt, updatedAt };
    if (session.messages.some((message) => message.id === proposal.assistantMessageId)) continue;
    sessions.set(id, { ...session, messages: [...session.messages, restoredReply(proposal)] });
  }
  const history = [...sessions.values()];
  const open = history.pop();
  if (open === undefined) return conversation;
  return {
    ...conversation,
    activeSessionId: open.id,
    activeSessionCreatedAt: open.createdAt,
    messages: open.messages,
    history: [...history, ...conversation.history],
  };
}

function restoredReply({
  assistantMessageId: id,
  runId,
  createdAt,
}: Pick<LibraryProposal, "assistantMessageId" | "runId" | "createdAt">): ChatMessage {
  const content = RESTORED_REPLY;
  return { id, runId, role: "assistant", content, status: "complete", createdAt, proposalIds: [] };
}
