/** Decides when the message list is built anew, and so opens at its end. */
export interface ConversationListIdentity extends ListSubject {
  readonly key: number;
}

interface ListSubject {
  /** The open work or library. */
  readonly scope: string | null;
  readonly sessionId: string;
  /** Counts the conversations opened from the history. */
  readonly openRequest: number;
}

export interface ListIdentityInput extends ListSubject {
  readonly hasMessages: boolean;
}

export function initialConversationListIdentity({
  scope,
  sessionId,
  openRequest,
}: ListIdentityInput): ConversationListIdentity {
  return { key: 0, scope, sessionId, openRequest };
}

/** An empty conversation has no end to open at, so it keeps the list that is there. */
export function nextConversationListIdentity(
  identity: ConversationListIdentity,
  { scope, sessionId, openRequest, hasMessages }: ListIdentityInput,
): ConversationListIdentity {
  const wasOpened = openRequest !== identity.openRequest;
  if (!wasOpened && scope === identity.scope && sessionId === identity.sessionId) return identity;
  return { key: identity.key + (hasMessages || wasOpened ? 1 : 0), scope, sessionId, openRequest };
}
