import { type ChatMessage, chatMessageSchema } from "@/domain/conversation/chat-message";
import { parse } from "@/domain/core/schema";
import type { BlobNodeCache, ConversationBlobStore } from "./blob-store";
import { decodeValue, encodeValue, longTextsIn, textReferencesIn } from "./encoded-values";
import type { ConversationBlobReference } from "./files";
import { type StoredConversationMessage, storedConversationMessageSchema } from "./files";

/** A record with the blobs that store it. */
export interface Stored<T> {
  readonly record: T;
  readonly reference: ConversationBlobReference;
  /** The hashes of its blob files. */
  readonly nodes: ReadonlySet<string>;
}

export type StoredMessage = Stored<ChatMessage>;

/** Cached by the identity of the message, which is immutable. */
export class ConversationMessageCodec {
  private readonly blobs: ConversationBlobStore;
  private readonly known = new WeakMap<ChatMessage, StoredMessage>();

  constructor(blobs: ConversationBlobStore) {
    this.blobs = blobs;
  }

  /**
   * The stored form of a message, if it is cached. `published` is the stored conversation's entry
   * for it: an unreferenced message may be partly garbage-collected, and must be written again.
   */
  recall(message: ChatMessage, published?: StoredMessage): StoredMessage | undefined {
    const known = this.known.get(message);
    return known?.reference.hash === published?.reference.hash ? known : undefined;
  }

  async write(message: ChatMessage, published?: StoredMessage): Promise<StoredMessage> {
    const record = parse(chatMessageSchema, message);
    const nodes = new Set<string>();
    const referenceOf = new Map<string, ConversationBlobReference>();
    for (const text of longTextsIn(record)) {
      referenceOf.set(text, await this.blobs.put(text, nodes, published?.nodes));
    }
    const value = encodeValue(record, referenceOf);
    const encoded = JSON.stringify({ schemaVersion: 1, value } satisfies StoredConversationMessage);
    const reference = await this.blobs.put(encoded, nodes, published?.nodes);
    return this.addToCache({ record, reference, nodes }, message);
  }

  async read(reference: ConversationBlobReference, cache?: BlobNodeCache): Promise<StoredMessage> {
    const nodes = new Set<string>();
    const encoded = await this.blobs.read(reference, cache, nodes);
    const { value } = parse(storedConversationMessageSchema, JSON.parse(encoded));
    const textOf = new Map<string, string>();
    for (const text of textReferencesIn(value)) {
      if (!textOf.has(text.hash)) textOf.set(text.hash, await this.blobs.read(text, cache, nodes));
    }
    const record = parse(chatMessageSchema, decodeValue(value, textOf));
    return this.addToCache({ record, reference, nodes });
  }

  private addToCache(stored: StoredMessage, source = stored.record): StoredMessage {
    this.known.set(stored.record, stored);
    this.known.set(source, stored);
    return stored;
  }
}
