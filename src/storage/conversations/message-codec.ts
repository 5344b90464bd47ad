import { type ChatMessage, chatMessageSchema } from "@/domain/conversation/chat-message";
import { parse } from "@/domain/core/schema";
import type { BlobNodeCache, ConversationBlobStore } from "./blob-store";
import type { ConversationBlobReference } from "./blobs";
import { decodeValue, encodeValue, longTextsIn, textReferencesIn } from "./encoded-values";
import { type StoredConversationMessage, storedConversationMessageSchema } from "./files";

/** A record as it lies on disk. */
export interface Stored<T> {
  readonly record: T;
  readonly reference: ConversationBlobReference;
  /** The names of its files. */
  readonly nodes: ReadonlySet<string>;
}

export type StoredMessage = Stored<ChatMessage>;

/** Messages are never changed in place: one that was read or written before is known again. */
export class ConversationMessageCodec {
  private readonly blobs: ConversationBlobStore;
  private readonly known = new WeakMap<ChatMessage, StoredMessage>();

  constructor(blobs: ConversationBlobStore) {
    this.blobs = blobs;
  }

  /**
   * The message as it lies on disk, if that is known. `published` is what the conversation on disk has
   * in its place: what nothing refers to can be half collected as garbage, and is written again.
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
    return this.remember({ record, reference, nodes }, message);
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
    return this.remember({ record, reference, nodes });
  }

  private remember(stored: StoredMessage, source = stored.record): StoredMessage {
    this.known.set(stored.record, stored);
    this.known.set(source, stored);
    return stored;
  }
}
