import { type ModelSettings, selectAvailableModelId } from "@/domain/models/settings";
import type { ChatMessage } from "./chat-message";
import {
  type Conversation,
  type ConversationSession,
  type EarlierSession,
  isRead,
  isUnread,
} from "./conversation";

/** The active session in the shape of a history session. */
export function activeConversationSession(conversation: Conversation): ConversationSession {
  const { agentTeamMode, webSearchEnabled } = conversation;
  return {
    id: conversation.activeSessionId,
    ...(agentTeamMode && { agentTeamMode }),
    ...(webSearchEnabled !== undefined && { webSearchEnabled }),
    selectedModelId: conversation.selectedModelId,
    messages: conversation.messages,
    createdAt: conversation.activeSessionCreatedAt,
    updatedAt: conversation.updatedAt,
  };
}

/** All sessions, the newest first. */
export function conversationSessions(
  conversation: Conversation,
  includeEmptyActive = false,
): readonly EarlierSession[] {
  const showsActive = includeEmptyActive || conversation.messages.length > 0;
  const active = showsActive ? [activeConversationSession(conversation)] : [];
  return inOrder([...active, ...conversation.history]);
}

/** The messages of all sessions that were read. */
export function allConversationMessages(conversation: Conversation): readonly ChatMessage[] {
  return conversationSessions(conversation, true)
    .filter(isRead)
    .flatMap(({ messages }) => messages);
}

/** How much of an earlier session is read: all of it, or what the history shows. */
export type SessionPart = "whole" | "excerpt";

/** Where a session's deletion is felt. "for now": a device that has it keeps it, and sync brings it back. */
export type DeletionReach = "this device" | "all devices" | "this device for now";

/** The conversation with a session that was read on demand. */
export function withReadSession(
  conversation: Conversation,
  session: ConversationSession,
): Conversation {
  const history = conversation.history.map((other) =>
    other.id === session.id && isUnread(other) ? session : other,
  );
  return { ...conversation, history };
}

/** Opens an empty session, with web search off. */
export function beginConversationSession(
  conversation: Conversation,
  sessionId: string,
  createdAt: string,
  selectedModelId = conversation.selectedModelId,
): Conversation {
  const { webSearchEnabled: _, ...others } = conversation;
  const earlier = [activeConversationSession(conversation), ...conversation.history];
  return {
    ...others,
    activeSessionId: sessionId,
    activeSessionCreatedAt: createdAt,
    selectedModelId,
    messages: [],
    history: historyOf(earlier, sessionId),
    updatedAt: createdAt,
  };
}

/** Null when there is no such session. It must have been read. */
export function selectConversationSession(
  conversation: Conversation,
  sessionId: string,
  updatedAt: string,
): Conversation | null {
  if (sessionId === conversation.activeSessionId) return conversation;
  const chosen = conversation.history.find(({ id }) => id === sessionId);
  if (chosen === undefined || isUnread(chosen)) return null;
  const { id, createdAt, ...session } = chosen;
  const { agentTeamMode: _, webSearchEnabled: __, ...others } = conversation;
  const earlier = [...conversation.history, activeConversationSession(conversation)];
  return {
    ...others,
    ...session,
    activeSessionId: id,
    activeSessionCreatedAt: createdAt,
    history: historyOf(earlier, sessionId),
    updatedAt,
  };
}

/**
 * Deleting the active session opens an empty one. Null when its id is taken or nothing is deleted.
 */
export function deleteConversationSession(
  conversation: Conversation,
  sessionId: string,
  replacementId: string,
  updatedAt: string,
): Conversation | null {
  const { history } = conversation;
  if (sessionId !== conversation.activeSessionId) {
    const others = history.filter(({ id }) => id !== sessionId);
    return others.length === history.length
      ? null
      : { ...conversation, history: others, updatedAt };
  }
  if (replacementId === sessionId || history.some(({ id }) => id === replacementId)) return null;
  const { webSearchEnabled: _, ...others } = conversation;
  return {
    ...others,
    activeSessionId: replacementId,
    activeSessionCreatedAt: updatedAt,
    messages: [],
    updatedAt,
  };
}

export function setConversationWebSearch(
  conversation: Conversation,
  enabled: boolean,
  updatedAt: string,
): Conversation {
  const { webSearchEnabled, ...others } = conversation;
  if ((webSearchEnabled === true) === enabled) return conversation;
  return { ...others, ...(enabled && { webSearchEnabled: true }), updatedAt };
}

/** The same conversation while its model can be selected, else one with a model that can. */
export function withAvailableSelectedModel(
  conversation: Conversation,
  settings: ModelSettings,
  now = new Date().toISOString(),
): Conversation {
  const selectedModelId = selectAvailableModelId(settings, conversation.selectedModelId);
  if (selectedModelId === conversation.selectedModelId) return conversation;
  return { ...conversation, selectedModelId, updatedAt: now };
}

/** The non-empty history sessions, without duplicates and without the one being opened. */
function historyOf(
  sessions: readonly EarlierSession[],
  openedId: string,
): readonly EarlierSession[] {
  const byId = new Map<string, EarlierSession>();
  for (const session of sessions) {
    const isEmpty = isRead(session) && session.messages.length === 0;
    if (!isEmpty && !byId.has(session.id)) byId.set(session.id, session);
  }
  byId.delete(openedId);
  return inOrder([...byId.values()]);
}

/**
 * The newest first. The unread ones are stored in this order already, and come after the others: a
 * session is read when the author opens it.
 */
function inOrder(sessions: readonly EarlierSession[]): readonly EarlierSession[] {
  return [...sessions.filter(isRead).sort(newestFirst), ...sessions.filter(isUnread)];
}

export function newestFirst(
  a: Pick<ConversationSession, "id" | "updatedAt">,
  b: Pick<ConversationSession, "id" | "updatedAt">,
): number {
  // An invalid time gives NaN, and then the ids decide.
  return Date.parse(b.updatedAt) - Date.parse(a.updatedAt) || b.id.localeCompare(a.id);
}
