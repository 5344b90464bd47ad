import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { ChatMessage } from "./chat-message";
import { type Conversation, conversationSchema } from "./conversation";

/** Lets a save drop messages: the author has changed a prompt and runs it again. */
export interface ConversationRewrite {
  readonly mode: "rewrite";
  /** The conversation as it was before. */
  readonly expected: Conversation;
  /** The prompt that was changed. */
  readonly messageId: string;
}

/** It is unknown whether a rewrite has reached the disk. */
export class ConversationRewriteRecoveryError extends QuillmereError {
  constructor(cause?: unknown) {
    super("storage", "无法确认会话保存结果，请重新加载工作区后重试。", { cause });
  }
}

/**
 * Accepts a rewrite only if it replaces the edited prompt and all later messages by one new prompt
 * with its reply. Earlier sessions stay as they are stored.
 */
export function applyConversationRewrite(
  written: Conversation,
  stored: Conversation,
  rewrite: ConversationRewrite,
): Conversation {
  const next = withoutHistory(written);
  const before = withoutHistory(stored);
  const expected = withoutHistory(rewrite.expected);
  const at = expected.messages.findIndex(({ id }) => id === rewrite.messageId);
  const storedIds = new Set(before.messages.map(({ id }) => id));
  const added = next.messages.slice(at);
  const isMeant =
    before.activeSessionId === expected.activeSessionId &&
    before.activeSessionId === next.activeSessionId &&
    isAlike(before.messages, expected.messages) &&
    expected.messages[at]?.role === "user" &&
    isAlike(next.messages.slice(0, at), before.messages.slice(0, at)) &&
    added.map(({ role }) => role).join() === "user,assistant" &&
    added.every(({ id }) => !storedIds.has(id));
  if (!isMeant) {
    throw new QuillmereError("storage", "会话已变化，未清除任何历史，请重新打开后重试。");
  }
  return { ...next, history: stored.history };
}

/** Only the open session can be rewritten. */
function withoutHistory(conversation: Conversation): Conversation {
  return parse(conversationSchema, { ...conversation, history: [] });
}

function isAlike(a: readonly ChatMessage[], b: readonly ChatMessage[]): boolean {
  return a.length === b.length && a.every((message, at) => isSameMessage(message, b[at]));
}

/** Messages are never changed in place, so most of them are the same object. */
function isSameMessage(a: ChatMessage, b: ChatMessage | undefined): boolean {
  return a === b || JSON.stringify(a) === JSON.stringify(b);
}
