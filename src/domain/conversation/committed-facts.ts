/*
 * Brings stored facts into an incoming conversation without undoing its newer edits. Sessions are
 * paired by id, then their messages by id, and each pair is merged field by field, with the
 * incoming message as the base. At every level an unchanged value is returned as the same object,
 * and the level above compares identities to tell whether it must build a copy. A merge that adds
 * nothing therefore returns the incoming conversation itself.
 */
import { sameEntries } from "@/domain/core/lists/in-order";
import { type AgentMessageTarget, type ChatMessage, capProposals } from "./chat-message";
import { type Conversation, isRead, isUnread } from "./conversation";

/**
 * Merges into a conversation that is about to be saved what transactions stored meanwhile: proposal
 * ids, run records and messages. Sessions that it no longer has stay deleted. Those that it has read must
 * be read in the stored one too.
 */
export function mergeConversationCommittedFacts(
  incoming: Conversation,
  stored: Conversation,
): Conversation {
  // An unread stored session is left out and so offers nothing to merge, which is why a session
  // read in the incoming conversation must be read here too.
  const storedMessages = new Map(
    stored.history.filter(isRead).map(({ id, messages }) => [id, messages]),
  );
  // The active session's messages lie outside the history. With both in one map, a session is
  // found even if it was active on one side and in the history on the other.
  storedMessages.set(stored.activeSessionId, stored.messages);

  const messages = merged(incoming.messages, storedMessages.get(incoming.activeSessionId));
  const history = incoming.history.map((session) => {
    if (isUnread(session)) return session;
    const all = merged(session.messages, storedMessages.get(session.id));
    return all === session.messages ? session : { ...session, messages: all };
  });
  const isUnchanged = messages === incoming.messages && sameEntries(history, incoming.history);
  return isUnchanged ? incoming : { ...incoming, messages, history };
}

/**
 * A session that isn't stored yet has undefined here; the default turns that into the incoming
 * list, which returns at once.
 */
function merged(
  incoming: readonly ChatMessage[],
  stored: readonly ChatMessage[] = incoming,
): readonly ChatMessage[] {
  if (stored === incoming) return incoming;
  // The stored messages come first in the list, so the same index finds each one's stored version;
  // past their end there is none. Stored a, b and incoming b, c give a, b, c: a is the stored
  // object itself, b is merged, and c stays as it is.
  const all = withStoredMessages(incoming, stored).map((message, at) => {
    const committed = stored[at];
    return committed ? withCommittedFacts(message, committed) : message;
  });
  return sameEntries(all, incoming) ? incoming : all;
}

/** The stored messages in their order, each in its incoming version, followed by the new ones. */
function withStoredMessages(
  incoming: readonly ChatMessage[],
  stored: readonly ChatMessage[],
): readonly ChatMessage[] {
  // The usual case, in which the incoming list only continues the stored one, needs no reordering.
  // It holds for an empty stored list too.
  if (stored.every(({ id }, at) => id === incoming[at]?.id)) return incoming;
  const incomingById = new Map(incoming.map((message) => [message.id, message]));
  const storedIds = new Set(stored.map(({ id }) => id));
  return [
    ...stored.map((message) => incomingById.get(message.id) ?? message),
    ...incoming.filter(({ id }) => !storedIds.has(id)),
  ];
}

function withCommittedFacts(message: ChatMessage, stored: ChatMessage): ChatMessage {
  if (message === stored) return message;
  const { appendedAt, generationTarget } = stored;
  // Spreading false or undefined adds no key, so an empty object means that nothing was lacking.
  // Content and status are not among these fields: there the incoming message wins.
  const committed = {
    ...lackedProposals(message, stored),
    ...lackedLibraryProposals(message, stored),
    ...(appendedAt !== undefined && appendedAt !== message.appendedAt && { appendedAt }),
    ...(isLacked(message.agentEvents, stored.agentEvents) && { agentEvents: stored.agentEvents }),
    ...(isLacked(message.processingSteps, stored.processingSteps) && {
      processingSteps: stored.processingSteps,
    }),
    ...(generationTarget &&
      !isSameTarget(message.generationTarget, generationTarget) && { generationTarget }),
  };
  return Object.keys(committed).length === 0 ? message : { ...message, ...committed };
}

function lackedProposals({ proposalIds }: ChatMessage, stored: ChatMessage) {
  if (stored.proposalIds.length === 0) return undefined;
  // Stored ids go first, so that the cap cuts off incoming ones. Stored p1, p2 and own p2, p3 make
  // three ids against two, and the union is taken; stored p2 alone adds nothing.
  const all = new Set([...stored.proposalIds, ...proposalIds]);
  return all.size > new Set(proposalIds).size ? { proposalIds: capProposals(all) } : undefined;
}

function lackedLibraryProposals({ libraryProposalRefs = [] }: ChatMessage, stored: ChatMessage) {
  if (stored.libraryProposalRefs === undefined) return undefined;
  // For an id on both sides the Map keeps the stored position but the incoming reference, since
  // the later entry overwrites the value.
  const all = new Map(
    [...stored.libraryProposalRefs, ...libraryProposalRefs].map((ref) => [ref.id, ref]),
  );
  const own = new Set(libraryProposalRefs.map(({ id }) => id));
  return all.size > own.size ? { libraryProposalRefs: capProposals(all.values()) } : undefined;
}

/**
 * These lists are taken whole or not at all: a message with entries of its own keeps them, even if
 * the stored list is longer.
 */
function isLacked<T>(own: readonly T[] = [], stored: readonly T[] = []): stored is readonly T[] {
  return own.length === 0 && stored.length > 0;
}

function isSameTarget(own: AgentMessageTarget | undefined, stored: AgentMessageTarget): boolean {
  return (
    own?.projectId === stored.projectId &&
    own.workspaceType === stored.workspaceType &&
    own.documentId === stored.documentId
  );
}
