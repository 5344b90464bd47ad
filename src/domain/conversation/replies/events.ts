import { type WritingAgentEvent, writingAgentEventSchema } from "@/domain/agent/run-events";
import { type ChatMessage, capProposals } from "@/domain/conversation/chat-message";
import { applyContextCompactionEvent } from "@/domain/conversation/compaction/records";
import type { Conversation } from "@/domain/conversation/conversation";
import { settleInterruptedCompactions } from "@/domain/conversation/interrupted-work";
import type { AppError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import { appendAgentProcessEvent, toAgentProcessEvent } from "./process-events";
import { discardTrailingResponseText, finalizeResponseContent, nextProcessingSteps } from "./steps";

type EventOf<Type> = Extract<WritingAgentEvent, { readonly type: Type }>;

export interface EventProjection {
  readonly conversation: Conversation;
  readonly conversationChanged: boolean;
  readonly proposalStaged: boolean;
  readonly questionEvent: EventOf<"question"> | null;
  readonly terminal: boolean;
  /** Why the run failed. */
  readonly error: AppError | undefined;
}

export function isWritingAgentEvent(value: unknown): value is WritingAgentEvent {
  return safeParse(writingAgentEventSchema, value).success;
}

/** Applies one event of a run to the reply that it streams into. */
export function projectWritingAgentEvent(
  conversation: Conversation,
  assistantMessageId: string,
  event: WritingAgentEvent,
  now = event.occurredAt,
): EventProjection {
  const update = (reply: ChatMessage) => withOutcome(withProcess(reply, event), event);
  const next = replaceMessage(conversation, assistantMessageId, update, now);
  return {
    conversation: next,
    conversationChanged: next !== conversation,
    proposalStaged: event.type === "proposal-staged",
    questionEvent: event.type === "question" ? event : null,
    terminal: event.type === "run-end",
    error: event.type === "run-end" ? errorOf(event) : undefined,
  };
}

/** The same conversation when no message changes. */
export function replaceMessage(
  conversation: Conversation,
  messageId: string,
  update: (message: ChatMessage) => ChatMessage,
  updatedAt: string,
): Conversation {
  const { messages } = conversation;
  // From the end: it runs twenty times a second, for the last of thousands of messages.
  const at = messages.findLastIndex(({ id }) => id === messageId);
  const message = messages[at];
  const updated = message && update(message);
  if (!updated || updated === message) return conversation;
  return { ...conversation, messages: messages.with(at, updated), updatedAt };
}

function withProcess(reply: ChatMessage, event: WritingAgentEvent): ChatMessage {
  const processEvent = toAgentProcessEvent(event);
  const processingSteps = nextProcessingSteps(reply.processingSteps, event);
  if (!processEvent && !processingSteps) return reply;
  return {
    ...reply,
    ...(processEvent && { agentEvents: appendAgentProcessEvent(reply.agentEvents, processEvent) }),
    ...(processingSteps && { processingSteps }),
  };
}

function withOutcome(reply: ChatMessage, event: WritingAgentEvent): ChatMessage {
  switch (event.type) {
    case "text-delta":
      return event.delta === "" ? reply : { ...reply, content: reply.content + event.delta };
    case "retry-scheduled":
      return discardTrailingResponseText(reply, event.discardedTextLength ?? 0);
    case "proposal-staged":
      return withProposalId(reply, event.proposalId);
    case "library-proposal-staged": {
      const others = reply.libraryProposalRefs?.filter(({ id }) => id !== event.reference.id) ?? [];
      return { ...reply, libraryProposalRefs: capProposals([...others, event.reference]) };
    }
    case "context-usage": {
      const { contextTokens } = event;
      return contextTokens === reply.contextTokens ? reply : { ...reply, contextTokens };
    }
    case "context-compaction": {
      const recordId = `${event.runId}:compaction:${event.sequence}`;
      return applyContextCompactionEvent(reply, event, recordId, event.occurredAt);
    }
    case "run-end":
      return endedReply(reply, REPLY_STATUS_OF[event.status], errorOf(event));
    default:
      return reply;
  }
}

/** How a reply ends, by the end that its run has reported. */
export const REPLY_STATUS_OF = {
  completed: "complete",
  cancelled: "cancelled",
  failed: "error",
} as const;

export function withProposalId(reply: ChatMessage, proposalId: string): ChatMessage {
  if (reply.proposalIds.includes(proposalId)) return reply;
  return { ...reply, proposalIds: capProposals([...reply.proposalIds, proposalId]) };
}

/** A summary that was still being written ends with its run. */
export function endedReply(
  reply: ChatMessage,
  status: Exclude<ChatMessage["status"], "streaming">,
  error?: AppError,
): ChatMessage {
  const { error: _, ...settled } = settleInterruptedCompactions(finalizeResponseContent(reply));
  return { ...settled, status, ...(error && { error }) };
}

function errorOf({ status, error, message }: EventOf<"run-end">): AppError | undefined {
  if (status !== "failed") return undefined;
  return error ?? { code: "unknown", message: message || "写作智能体运行失败，已保留现有内容。" };
}
