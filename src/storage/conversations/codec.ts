import {
  CONVERSATION_SCHEMA_VERSION,
  type Conversation,
  type ConversationSession,
  conversationSchema,
  isUnread,
  type UnreadSession,
} from "@/domain/conversation/conversation";
import { activeConversationSession } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import { LruCache } from "@/domain/core/lru-cache";
import { parse } from "@/domain/core/schema";
import type { BlobNodeCache, ConversationBlobStore } from "./blob-store";
import type { ConversationBlobNode, ConversationBlobReference } from "./files";
import {
  type StoredConversationIndex,
  type StoredConversationSession,
  storedConversationIndexSchema,
  storedConversationSessionSchema,
} from "./files";
import { ConversationMessageCodec, type Stored, type StoredMessage } from "./message-codec";
import { unreadableConversation } from "./unreadable-conversation";

/** In sessions and their messages: more than a work collects in some years. */
const CACHED_HEADS = 50_000;

/**
 * An index or a session, which names others. Each of its files has times, ids or hashes that no other text
 * has, but for a very short last one.
 */
interface StoredList<T> extends Stored<T> {
  /** The hash of that last one. */
  readonly sharedEnd: string | undefined;
}

interface ReadSession extends StoredList<ConversationSession> {
  readonly messages: readonly StoredMessage[];
}

/** Which files it has is known only once it is read. */
interface UnreadStoredSession {
  readonly record: UnreadSession;
  readonly reference: ConversationBlobReference;
}

export type StoredSession = ReadSession | UnreadStoredSession;

export interface StoredConversation extends StoredList<Conversation> {
  /** The open session first. It is always read. */
  readonly sessions: readonly StoredSession[];
}

/** What a new conversation needs to know of the stored one. */
export type PublishedConversation = Pick<StoredConversation, "nodes" | "sharedEnd" | "sessions">;

/** A conversation of which no session is read. */
interface StoredIndex extends PublishedConversation {
  readonly activeSessionId: string;
  readonly updatedAt: string;
  readonly sessions: readonly UnreadStoredSession[];
}

/** Whether an earlier session is needed with its messages. */
export type NeedsSession = (sessionId: string) => boolean;

export function isReadSession(session: StoredSession): session is ReadSession {
  return "messages" in session;
}

/** Encodes a conversation as an index, sessions and messages, and decodes it. */
export class ConversationCodec {
  private readonly blobs: ConversationBlobStore;
  private readonly messages: ConversationMessageCodec;
  private readonly known = new WeakMap<ConversationSession, ReadSession>();
  /** By hash. Each prompt and each sync needs them all. */
  private readonly heads = new LruCache<StoredConversationSession>(CACHED_HEADS);

  constructor(blobs: ConversationBlobStore) {
    this.blobs = blobs;
    this.messages = new ConversationMessageCodec(blobs);
  }

  /**
   * Writes only what differs from the stored conversation, whose files are known to exist. A session
   * that is unread in the new one stays as it is stored; one that is no longer stored was deleted.
   */
  async write(
    conversation: Conversation,
    published?: PublishedConversation,
  ): Promise<StoredConversation> {
    const shell = shellOf(conversation);
    const publishedById = new Map(published?.sessions.map((stored) => [stored.record.id, stored]));
    const active = await this.writeSession(
      activeConversationSession(conversation),
      publishedById.get(conversation.activeSessionId),
    );
    const history: StoredSession[] = [];
    for (const session of conversation.history) {
      const stored = publishedById.get(session.id);
      if (!isUnread(session)) history.push(await this.writeSession(session, stored));
      else if (stored) history.push(stored);
    }

    const sessions = [active, ...history];
    const index = parse(storedConversationIndexSchema, {
      schemaVersion: 1,
      activeSessionId: shell.activeSessionId,
      updatedAt: shell.updatedAt,
      sessions: sessions.map(({ record: { id }, reference }) => ({ id, reference })),
    } satisfies StoredConversationIndex);
    const text = JSON.stringify(index);
    const nodes = new Set<string>();
    const reference = await this.blobs.put(text, nodes, published?.nodes);
    const record = {
      ...shell,
      messages: active.record.messages,
      history: history.map((session) => session.record),
    };
    return { record, reference, nodes, sharedEnd: this.blobs.sharedEndOf(text), sessions };
  }

  /** Reads the index and the open session. */
  async read(reference: ConversationBlobReference): Promise<StoredConversation> {
    const { activeSessionId, updatedAt, nodes, sharedEnd, sessions } =
      await this.readIndex(reference);
    const entry = sessions.find(({ record }) => record.id === activeSessionId);
    if (entry === undefined) throw unreadableConversation();
    const active = await this.readSession(activeSessionId, entry.reference);
    const history = sessions.filter((other) => other !== entry);

    const { id, createdAt, messages, ...switches } = active.record;
    const shell = shellOf({
      schemaVersion: CONVERSATION_SCHEMA_VERSION,
      ...switches,
      activeSessionId: id,
      activeSessionCreatedAt: createdAt,
      messages,
      history: [],
      updatedAt,
    });
    const record = { ...shell, messages, history: history.map((session) => session.record) };
    return { record, reference, nodes, sharedEnd, sessions: [active, ...history] };
  }

  async readIndex(reference: ConversationBlobReference): Promise<StoredIndex> {
    const nodes = new Set<string>();
    const text = await this.blobs.read(reference, undefined, nodes);
    const index = parse(storedConversationIndexSchema, JSON.parse(text));
    const { activeSessionId, updatedAt } = index;
    const sessions = index.sessions.map(({ id, reference }) => ({
      record: { id, isUnread: true } as const,
      reference,
    }));
    return { activeSessionId, updatedAt, nodes, sharedEnd: this.blobs.sharedEndOf(text), sessions };
  }

  /** The same conversation with these earlier sessions read too. */
  async readMore(stored: StoredConversation, needs: NeedsSession): Promise<StoredConversation> {
    const isMissing = (session: StoredSession): session is UnreadStoredSession =>
      !isReadSession(session) && needs(session.record.id);
    if (!stored.sessions.some(isMissing)) return stored;
    const sessions: StoredSession[] = [];
    for (const session of stored.sessions) {
      const { record, reference } = session;
      sessions.push(isMissing(session) ? await this.readSession(record.id, reference) : session);
    }
    const history = sessions.slice(1).map((session) => session.record);
    return { ...stored, record: { ...stored.record, history }, sessions };
  }

  /** A whole session. It is left to the caller, since all of a work's take much memory. */
  async readWhole(session: StoredSession): Promise<ConversationSession> {
    if (isReadSession(session)) return session.record;
    return (await this.readSession(session.record.id, session.reference)).record;
  }

  /** A session with the ids of its messages only. */
  async readHead({ reference }: StoredSession): Promise<StoredConversationSession> {
    const known = this.heads.get(reference.hash);
    if (known !== undefined) return known;
    const text = await this.blobs.read(reference);
    const head = parse(storedConversationSessionSchema, JSON.parse(text));
    this.heads.put(reference.hash, head, 1 + head.messages.length);
    return head;
  }

  /** A session with its first prompt and the last message that says something. */
  async readExcerpt(session: StoredSession): Promise<ConversationSession> {
    const head = await this.readHead(session);
    const messages: StoredMessage[] = [];
    for (const { reference } of head.messages) {
      messages.push(await this.messages.read(reference));
      if (messages.at(-1)?.record.role === "user") break;
    }
    for (const { reference } of head.messages.slice(messages.length).reverse()) {
      const message = await this.messages.read(reference);
      if (message.record.content.trim() === "") continue;
      messages.push(message);
      break;
    }
    return sessionOf({ ...head, id: session.record.id }, messages);
  }

  /** The names of all files that a session needs, without keeping what they hold. */
  async nodesOfSession(reference: ConversationBlobReference): Promise<ReadonlySet<string>> {
    const nodes = new Set<string>();
    const text = await this.blobs.read(reference, undefined, nodes);
    const { messages } = parse(storedConversationSessionSchema, JSON.parse(text));
    for (const message of messages) await this.messages.addNodes(message.reference, nodes);
    return nodes;
  }

  /** `published` is the stored conversation's entry for the session. */
  private async writeSession(
    session: ConversationSession,
    published?: StoredSession,
  ): Promise<ReadSession> {
    const known = this.known.get(session);
    if (known !== undefined && known.reference.hash === published?.reference.hash) return known;

    const base = published && isReadSession(published) ? published : undefined;
    const messages: StoredMessage[] = [];
    for (const [at, message] of session.messages.entries()) {
      messages.push(await this.messages.write(message, base?.messages[at]));
    }
    // The messages are already validated; only the other fields are checked.
    const shell = parse(storedConversationSessionSchema, {
      ...session,
      schemaVersion: 1,
      messages: [],
    });
    const entries = messages.map(({ record: { id }, reference }) => ({ id, reference }));
    const text = JSON.stringify({ ...shell, messages: entries });
    const nodes = new Set<string>();
    const reference = await this.blobs.put(text, nodes, base?.nodes);
    const record = sessionOf(shell, messages);
    const stored = { record, reference, nodes, sharedEnd: this.blobs.sharedEndOf(text), messages };
    return this.addToCache(stored, session);
  }

  /** `id` is what the index calls it: a damaged session may have left its own to another. */
  private async readSession(
    id: string,
    reference: ConversationBlobReference,
  ): Promise<ReadSession> {
    const cache = nodeCache();
    const nodes = new Set<string>();
    const text = await this.blobs.read(reference, cache, nodes);
    const stored = parse(storedConversationSessionSchema, JSON.parse(text));
    // Read concurrently, since a chat has thousands of messages.
    const messages = await Promise.all(
      stored.messages.map(async (entry) =>
        sameId(entry.id, await this.messages.read(entry.reference, cache)),
      ),
    );
    const record = sessionOf({ ...stored, id }, messages);
    const session = { record, reference, nodes, sharedEnd: this.blobs.sharedEndOf(text), messages };
    return this.addToCache(session);
  }

  private addToCache(stored: ReadSession, source = stored.record): ReadSession {
    this.known.set(stored.record, stored);
    this.known.set(source, stored);
    return stored;
  }
}

/** The names of the files that a conversation needs, but for those of its unread sessions. */
export function* nodesOf(conversation: StoredConversation): Iterable<string> {
  yield* conversation.nodes;
  for (const session of conversation.sessions) {
    if (!isReadSession(session)) continue;
    yield* session.nodes;
    for (const message of session.messages) yield* message.nodes;
  }
}

/** All of a conversation but its messages. */
function shellOf(conversation: Conversation): Conversation {
  if (!Array.isArray(conversation.messages) || !Array.isArray(conversation.history)) {
    throw new QuillmereError("storage", "会话数据无效，无法保存。");
  }
  return parse(conversationSchema, { ...conversation, messages: [], history: [] });
}

function sessionOf(
  { schemaVersion: _, ...session }: StoredConversationSession,
  messages: readonly StoredMessage[],
): ConversationSession {
  return { ...session, messages: messages.map(({ record }) => record) };
}

function sameId<T extends Stored<{ readonly id: string }>>(id: string, stored: T): T {
  if (stored.record.id !== id) throw unreadableConversation();
  return stored;
}

/** A cache for one read, of texts that messages share, such as a reply and its last step. */
function nodeCache(): BlobNodeCache {
  const nodes = new LruCache<ConversationBlobNode>(4_194_304);
  return {
    get: (path) => nodes.get(path),
    put: (path, node, fileLength) => nodes.put(path, node, 4 * fileLength + 2 * path.length + 256),
  };
}
