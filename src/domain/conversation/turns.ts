import type { ChatMessage } from "./chat-message";
import { estimateChatMessagesTokens } from "./token-estimate";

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
