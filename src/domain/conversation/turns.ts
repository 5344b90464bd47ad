import { newestTexts, textEnd } from "@/domain/core/text/cut-text";
import type { ChatMessage } from "./chat-message";
import { estimateChatMessagesTokens } from "./token-estimate";

/** With more, a prompt that the provider refuses for its content would block all later ones. */
export const MAX_UNFINISHED_PROMPTS = 3;
const UNFINISHED_REPLY_END_LENGTH = 4000;
/** A quarter of the default context budget. */
export const CARRIED_TEXT_LENGTH = 40_000;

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
export function isCompleteReply(message: ChatMessage): boolean {
  return isAnswer(message) && message.appendedAt === undefined;
}

export interface UnfinishedTurns {
  readonly prompts: readonly string[];
  /** Their attachments don't go with the next prompt. */
  readonly hadAttachments: boolean;
  readonly replies: readonly ChatMessage[];
  /** Where the last of them broke off. */
  readonly replyEnd: string;
}

/**
 * The newest prompts whose runs were stopped or failed, each once, however often it was sent again.
 * The history holds complete turns only, so without them a model can't know what "继续" means.
 */
export function unfinishedTurns(
  messages: readonly ChatMessage[],
  maxLength = CARRIED_TEXT_LENGTH,
): UnfinishedTurns {
  const sinceThen = messages.slice(messages.findLastIndex(isAnswer) + 1);
  const newestFirst = sinceThen.filter(({ role }) => role === "user").reverse();
  const texts = [...new Set(newestFirst.map(({ content }) => content))];
  const asked = texts.slice(0, MAX_UNFINISHED_PROMPTS).reverse();
  const replies = sinceThen.filter(
    ({ role }, at) => role === "assistant" && asked.includes(sinceThen[at - 1]?.content ?? ""),
  );
  const lastText = replies.findLast(({ content }) => content.trim() !== "")?.content ?? "";
  return {
    prompts: newestTexts(asked, maxLength),
    hadAttachments: newestFirst.some(({ attachments = [] }) => attachments.length > 0),
    replies,
    replyEnd: textEnd(lastText.trimEnd(), UNFINISHED_REPLY_END_LENGTH),
  };
}

/**
 * Lets each complete turn begin with the unfinished ones before it, as its own run was told of them.
 * Else they would be forgotten one prompt later.
 */
export function withUnfinishedTurns(
  messages: readonly ChatMessage[],
  maxLength: number,
): readonly ChatMessage[] {
  const joined = [...messages];
  for (const [at, reply] of messages.entries()) {
    const [before, prompt] = [messages[at - 2], messages[at - 1]];
    if (!before || isAnswer(before) || !prompt || !isAnswer(reply)) continue;
    const { prompts, replyEnd } = unfinishedTurns(messages.slice(0, at - 1), maxLength);
    const asked = [...prompts.filter((text) => text !== prompt.content), prompt.content];
    joined[at - 1] = { ...prompt, content: asked.join("\n\n") };
    if (replyEnd) joined[at] = { ...reply, content: `${replyEnd}\n\n${reply.content}` };
  }
  return joined;
}

/** Whether a run has ended with this reply. */
export function isAnswer({ role, status }: ChatMessage): boolean {
  return role === "assistant" && status === "complete";
}
