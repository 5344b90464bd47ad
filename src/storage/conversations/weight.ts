/*
 * Estimates a conversation's size by adding up its current messages and those of each session in
 * its history.
 */
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { Conversation } from "@/domain/conversation/conversation";

/** About how much memory a conversation takes, in UTF-16 units. */
export function conversationWeight({ messages, history }: Conversation): number {
  return history.reduce((sum, session) => sum + weightOf(session.messages), weightOf(messages));
}

function weightOf(messages: readonly ChatMessage[]): number {
  let weight = 0;
  for (const { content, agentEvents = [], processingSteps = [] } of messages) {
    // 10 characters of content with 2 agent events and no steps count 256 + 10 + 256 = 522.
    weight += 256 + content.length + 128 * agentEvents.length;
    for (const step of processingSteps) {
      weight += 64 + ("content" in step ? step.content.length : 0);
    }
  }
  return weight;
}
