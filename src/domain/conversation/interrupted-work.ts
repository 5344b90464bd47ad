/*
 * Finds replies that still stream and compactions that still run in a loaded chat, and gives them
 * a final state. The functions for a conversation and for a session first look for such work and
 * return the object they were given if there is none, so a caller can tell by identity whether
 * anything changed. Otherwise the messages go through one function that closes the compactions
 * first and then the reply.
 */
import type { AppError } from "@/domain/core/app-error";
import type { ChatMessage } from "./chat-message";
import type { ChatContextCompaction } from "./compaction/context-compaction";
import { type Conversation, type ConversationSession, isRead } from "./conversation";
import { finalizeResponseContent } from "./replies/steps";

const INTERRUPTED_CONTEXT_COMPACTION_MESSAGE = "运行中断，上下文压缩未完成。";

const INTERRUPTED: AppError = {
  code: "unknown",
  message: "上次执行已中断，已保存的内容已保留。你可以重新发送任务。",
};

/** Whether a kill now would leave a reply or a compaction unfinished. Only what was read can grow. */
export function hasUnfinishedWork({ messages, history }: Conversation): boolean {
  // An unread session has no messages to look at, so it must be ruled out before its messages are
  // touched.
  return (
    messages.some(isUnfinished) ||
    history.some((session) => isRead(session) && session.messages.some(isUnfinished))
  );
}

/**
 * Settles what was running when the app was killed. Returns the same conversation if nothing was.
 */
export function normalizeInterruptedConversation(
  conversation: Conversation,
  updatedAt: string,
): Conversation {
  if (!hasUnfinishedWork(conversation)) return conversation;
  // Unread sessions pass through as they are. The conversation gets the new updatedAt even if the
  // work was in an earlier session, while a session without such work keeps its own.
  return {
    ...conversation,
    messages: conversation.messages.map(settled),
    history: conversation.history.map((session) =>
      isRead(session) ? normalizeInterruptedSession(session, updatedAt) : session,
    ),
    updatedAt,
  };
}

export function normalizeInterruptedSession(
  session: ConversationSession,
  updatedAt: string,
): ConversationSession {
  if (!session.messages.some(isUnfinished)) return session;
  return { ...session, messages: session.messages.map(settled), updatedAt };
}

/** A compaction that never ended has failed. */
export function settleInterruptedCompactions(message: ChatMessage): ChatMessage {
  const { contextCompactions } = message;
  if (!contextCompactions?.some(isRunning)) return message;
  // The order of the spread matters: an errorMessage that the record already has wins over the
  // default one, but its status is replaced.
  return {
    ...message,
    contextCompactions: contextCompactions.map((compaction) =>
      isRunning(compaction)
        ? { errorMessage: INTERRUPTED_CONTEXT_COMPACTION_MESSAGE, ...compaction, status: "failed" }
        : compaction,
    ),
  };
}

function settled(message: ChatMessage): ChatMessage {
  // This comes before the status test because a reply that is no longer streaming may still hold a
  // running compaction. Such a reply keeps its status and gets no error.
  const compacted = settleInterruptedCompactions(message);
  if (message.status !== "streaming") return compacted;
  return { ...finalizeResponseContent(compacted), status: "cancelled", error: INTERRUPTED };
}

function isUnfinished({ status, contextCompactions }: ChatMessage): boolean {
  return status === "streaming" || (contextCompactions?.some(isRunning) ?? false);
}

function isRunning({ status }: ChatContextCompaction): boolean {
  return status === "running";
}
