import { cutText, textEnd } from "@/domain/core/text/cut-text";
import type { ChatMessage } from "./chat-message";
import { estimateChatMessagesTokens } from "./token-estimate";

const MAX_UNFINISHED_PROMPTS = 3;
const UNFINISHED_PROMPT_MAX_LENGTH = 2000;
const UNFINISHED_REPLY_END_LENGTH = 1000;

export type ConversationTurn = readonly [prompt: ChatMessage, reply: ChatMessage];

/** Each prompt that its own run's finished reply follows directly. Only these go to a model. */
export function completeConversationTurns(messages: readonly ChatMessage[]): ConversationTurn[] {
  return messages.flatMap((reply, at): ConversationTurn[] => {
    const prompt = messages[at - 1];
    const isTurn =
      prompt && isCompletePrompt(prompt) && isCompleteReply(reply) && prompt.runId === reply.runId;
    return isTurn ? [[prompt, reply]] : [];
  });
}

/** The messages of the newest turns that fit into the limit together, without gaps. */
export function fitCompleteTurns(messages: readonly ChatMessage[], limit: number): ChatMessage[] {
  const kept: ConversationTurn[] = [];
  let tokens = 0;
  for (const turn of completeConversationTurns(messages).reverse()) {
    tokens += estimateChatMessagesTokens(turn);
    if (tokens > limit) break;
    kept.push(turn);
  }
  return kept.reverse().flat();
}

export function isCompletePrompt({ role, status }: ChatMessage): boolean {
  return role === "user" && status === "complete";
}

/** A reply that was appended to a document is read there, and is not sent a second time. */
export function isCompleteReply({ role, status, appendedAt }: ChatMessage): boolean {
  return role === "assistant" && status === "complete" && appendedAt === undefined;
}

/**
 * The newest prompts whose runs were stopped or failed, and where the last reply to them broke off. The
 * history holds complete turns only, so without them a model can't know what "继续" means.
 */
export function unfinishedTurns(messages: readonly ChatMessage[]) {
  const lastAnswer = messages.findLastIndex(
    ({ role, status }) => role === "assistant" && status === "complete",
  );
  const sinceThen = messages.slice(lastAnswer + 1);
  const prompts = sinceThen
    .filter(({ role }) => role === "user")
    .slice(-MAX_UNFINISHED_PROMPTS)
    .map(({ content, attachments = [] }) => {
      const note = attachments.length > 0 ? "（当时的附件没有带入本轮）" : "";
      return cutText(content, UNFINISHED_PROMPT_MAX_LENGTH) + note;
    });
  const reply = sinceThen.findLast(
    ({ role, content }) => role === "assistant" && content.trim() !== "",
  );
  const replyEnd = textEnd(reply?.content.trimEnd() ?? "", UNFINISHED_REPLY_END_LENGTH);
  return { prompts, replyEnd };
}
