/*
 * Writes one merged session into a conversation value and returns a new conversation instead of
 * changing the given one. The active session lives on the conversation itself and the others in
 * its history, so the change goes to one of two places, but both use the same merge of messages
 * and times.
 */
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { type Conversation, isUnread } from "@/domain/conversation/conversation";
import { deleteConversationSession } from "@/domain/conversation/sessions";
import { byId } from "@/domain/core/lists/by-id";
import { laterTime } from "./merge";
import { mobileMessageValue } from "./message-value";
import type { ConversationChange } from "./ports";

/**
 * The conversation with one merged session written into it, or deleted from it. What is merged must have
 * been read.
 */
export function applyConversationChange(
  conversation: Conversation,
  change: ConversationChange,
  { createId, now }: { createId(): string; now(): string },
): Conversation {
  const { id, createdAt, updatedAt } = change;
  // An archived change carries out a deletion, and its messages are not looked at. The
  // conversation comes back as it was when the deletion yields nothing.
  if (change.archive) {
    return deleteConversationSession(conversation, id, createId(), now()) ?? conversation;
  }
  const updated = (session: Pick<Conversation, "messages" | "updatedAt">) => ({
    messages: mergedMessages(session.messages, change),
    updatedAt: laterTime(session.updatedAt, updatedAt),
  });
  if (id === conversation.activeSessionId) return { ...conversation, ...updated(conversation) };

  const { history, selectedModelId } = conversation;
  const fresh = { id, selectedModelId, messages: [], createdAt, updatedAt };
  // A session that is new here starts empty with the change's own times, then takes the same path
  // as a known one.
  const session = byId(history).get(id) ?? fresh;
  if (isUnread(session)) throw new Error("A session must be read before it is merged.");
  // Compared by identity, so a fresh session removes nothing. The written session moves to the
  // front of the history.
  const others = history.filter((other) => other !== session);
  return { ...conversation, history: [{ ...session, ...updated(session) }, ...others] };
}

/** Messages that the change doesn't know of, such as a reply still streaming, come last. */
function mergedMessages(
  current: readonly ChatMessage[],
  { remove, put, order }: ConversationChange,
): readonly ChatMessage[] {
  // With a, b and s here, b removed, c put and the order a, c, the result is a, c, s. An ordered
  // id that has no message is skipped.
  const [removed, ordered] = [new Set(remove), new Set(order)];
  const kept = current.filter(({ id }) => !removed.has(id));
  const received = put.map(({ record, hash, device }) => mobileMessageValue(record, hash, device));
  const messages = byId([...kept, ...received]);
  return [
    ...order.flatMap((id) => messages.get(id) ?? []),
    ...kept.filter(({ id }) => !ordered.has(id)),
  ];
}
