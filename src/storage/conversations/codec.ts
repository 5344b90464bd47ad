import {
  CONVERSATION_SCHEMA_VERSION,
  type Conversation,
  type ConversationSession,
  conversationSchema,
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

interface StoredSession extends Stored<ConversationSession> {
  readonly messages: readonly StoredMessage[];
}

export interface StoredConversation extends Stored<Conversation> {
  /** The open session first. */
  readonly sessions: readonly StoredSession[];
}

/** Encodes a conversation as an index, sessions and messages, and decodes it. */
export class ConversationCodec {
  private readonly blobs: ConversationBlobStore;
  private readonly messages: ConversationMessageCodec;
  private readonly known = new WeakMap<ConversationSession, StoredSession>();

  constructor(blobs: ConversationBlobStore) {
    this.blobs = blobs;
    this.messages = new ConversationMessageCodec(blobs);
  }

  /** Writes only what differs from the stored conversation, whose files are known to exist. */
  async write(
    conversation: Conversation,
    published?: StoredConversation,
  ): Promise<StoredConversation> {
    const shell = shellOf(conversation);
    const publishedById = new Map(published?.sessions.map((stored) => [stored.record.id, stored]));
    const sessions: StoredSession[] = [];
    for (const session of [activeConversationSession(conversation), ...conversation.history]) {
      sessions.push(await this.writeSession(session, publishedById.get(session.id)));
    }
    const [active, ...history] = sessions;
    if (active === undefined) throw unreadableConversation();

    const index = parse(storedConversationIndexSchema, {
      schemaVersion: 1,
      activeSessionId: shell.activeSessionId,
      updatedAt: shell.updatedAt,
      sessions: sessions.map(({ record: { id }, reference }) => ({ id, reference })),
    } satisfies StoredConversationIndex);
    const nodes = new Set<string>();
    const reference = await this.blobs.put(JSON.stringify(index), nodes, published?.nodes);
    const record = {
      ...shell,
      messages: active.record.messages,
      history: history.map((session) => session.record),
    };
    return { record, reference, nodes, sessions };
  }

  async read(reference: ConversationBlobReference): Promise<StoredConversation> {
    const cache = nodeCache();
    const nodes = new Set<string>();
    const text = await this.blobs.read(reference, cache, nodes);
    const index = parse(storedConversationIndexSchema, JSON.parse(text));
    const sessions: StoredSession[] = [];
    for (const entry of index.sessions) {
      sessions.push(sameId(entry.id, await this.readSession(entry.reference, cache)));
    }
    const records = sessions.map((session) => session.record);
    const active = records.find(({ id }) => id === index.activeSessionId);
    if (active === undefined) throw unreadableConversation();
    const { id, createdAt, messages, ...switches } = active;
    const shell = shellOf({
      schemaVersion: CONVERSATION_SCHEMA_VERSION,
      ...switches,
      activeSessionId: id,
      activeSessionCreatedAt: createdAt,
      messages,
      history: [],
      updatedAt: index.updatedAt,
    });
    const history = records.filter((session) => session !== active);
    return { record: { ...shell, messages, history }, reference, nodes, sessions };
  }

  private async writeSession(
    session: ConversationSession,
    published?: StoredSession,
  ): Promise<StoredSession> {
    const known = this.known.get(session);
    if (known !== undefined && known.reference.hash === published?.reference.hash) return known;

    const messages: StoredMessage[] = [];
    for (const [at, message] of session.messages.entries()) {
      messages.push(await this.messages.write(message, published?.messages[at]));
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
    const reference = await this.blobs.put(text, nodes, published?.nodes);
    return this.addToCache(
      { record: sessionOf(shell, messages), reference, nodes, messages },
      session,
    );
  }

  private async readSession(
    reference: ConversationBlobReference,
    cache: BlobNodeCache,
  ): Promise<StoredSession> {
    const nodes = new Set<string>();
    const text = await this.blobs.read(reference, cache, nodes);
    const stored = parse(storedConversationSessionSchema, JSON.parse(text));
    // Read concurrently, since a chat has thousands of messages.
    const messages = await Promise.all(
      stored.messages.map(async (entry) =>
        sameId(entry.id, await this.messages.read(entry.reference, cache)),
      ),
    );
    return this.addToCache({ record: sessionOf(stored, messages), reference, nodes, messages });
  }

  private addToCache(stored: StoredSession, source = stored.record): StoredSession {
    this.known.set(stored.record, stored);
    this.known.set(source, stored);
    return stored;
  }
}

/** The names of all files that a conversation needs. */
export function* nodesOf(conversation: StoredConversation): Iterable<string> {
  yield* conversation.nodes;
  for (const session of conversation.sessions) {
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
