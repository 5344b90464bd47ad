import { type ModelSettings, selectAvailableModelId } from "@/domain/models/settings";
import type { ChatMessage } from "./chat-message";
import type { Conversation, ConversationSession } from "./conversation";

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
): readonly ConversationSession[] {
  const showsActive = includeEmptyActive || conversation.messages.length > 0;
  const active = showsActive ? [activeConversationSession(conversation)] : [];
  return [...active, ...conversation.history].sort(newestFirst);
}

export function allConversationMessages(conversation: Conversation): readonly ChatMessage[] {
  return conversationSessions(conversation, true).flatMap(({ messages }) => messages);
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

/** Null when there is no such session. */
export function selectConversationSession(
  conversation: Conversation,
  sessionId: string,
  updatedAt: string,
): Conversation | null {
  if (sessionId === conversation.activeSessionId) return conversation;
  const chosen = conversation.history.find(({ id }) => id === sessionId);
  if (chosen === undefined) return null;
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
  sessions: readonly ConversationSession[],
  openedId: string,
): readonly ConversationSession[] {
  const byId = new Map<string, ConversationSession>();
  for (const session of sessions) {
    if (session.messages.length > 0 && !byId.has(session.id)) byId.set(session.id, session);
  }
  byId.delete(openedId);
  return [...byId.values()].sort(newestFirst);
}

export function newestFirst(a: ConversationSession, b: ConversationSession): number {
  // An invalid time gives NaN, and then the ids decide.
  return Date.parse(b.updatedAt) - Date.parse(a.updatedAt) || b.id.localeCompare(a.id);
}
