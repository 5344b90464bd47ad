import { type ChatMessage, chatMessageSchema } from "@/domain/conversation/chat-message";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { BlobNodeCache, ConversationBlobStore } from "./blob-store";
import {
  type ConversationBlobReference,
  type EncodedValue,
  type StoredConversationMessage,
  storedConversationMessageSchema,
} from "./files";

/** Longer texts lie in files of their own. */
const LONGEST_INLINE_TEXT = 1024;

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
   * `published` is the stored conversation's entry for the message. Without it, a cached message may be
   * partly garbage-collected, and must be written again.
   */
  async write(message: ChatMessage, published?: StoredMessage): Promise<StoredMessage> {
    const known = this.known.get(message);
    if (known !== undefined && known.reference.hash === published?.reference.hash) return known;
    const record = parse(chatMessageSchema, message);
    const nodes = new Set<string>();
    const referenceOf = new Map<string, ConversationBlobReference>();
    for (const text of longTextsIn(record)) {
      referenceOf.set(text, await this.blobs.put(text, nodes, published?.nodes));
    }
    // A growing reply leaves only its own beginnings behind; whole texts are repeated in other sessions.
    if (record.status !== "streaming") this.blobs.share(nodes);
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

  /** Adds the hashes of a message's files, without keeping what they hold. */
  async addNodes(reference: ConversationBlobReference, nodes: Set<string>): Promise<void> {
    const encoded = await this.blobs.read(reference, undefined, nodes);
    const { value } = parse(storedConversationMessageSchema, JSON.parse(encoded));
    for (const text of textReferencesIn(value)) {
      if (!nodes.has(text.hash)) await this.blobs.read(text, undefined, nodes);
    }
  }

  private addToCache(stored: StoredMessage, source = stored.record): StoredMessage {
    this.known.set(stored.record, stored);
    this.known.set(source, stored);
    return stored;
  }
}

/** What a record can be made of. */
type PlainValue =
  | string
  | number
  | boolean
  | null
  | readonly PlainValue[]
  | { readonly [name: string]: PlainValue };

/** The texts that are too long to stand in the record itself. */
function longTextsIn(value: PlainValue, found = new Set<string>()): ReadonlySet<string> {
  if (typeof value === "string") {
    if (value.length > LONGEST_INLINE_TEXT) found.add(value);
  } else if (typeof value === "object" && value !== null) {
    for (const member of Object.values(value)) longTextsIn(member, found);
  }
  return found;
}

export function encodeValue(
  value: PlainValue,
  referenceOf: ReadonlyMap<string, ConversationBlobReference>,
): EncodedValue {
  if (typeof value === "string") {
    const reference = referenceOf.get(value);
    return reference ? { kind: "text", reference } : { kind: "scalar", value };
  }
  if (typeof value === "number" && !Number.isFinite(value)) {
    throw new QuillmereError("storage", "会话包含无法保存的数据。"); // JSON would make it null
  }
  if (typeof value !== "object" || value === null) return { kind: "scalar", value };
  if (isList(value)) {
    return { kind: "array", items: value.map((item) => encodeValue(item, referenceOf)) };
  }
  return {
    kind: "object",
    entries: Object.entries(value).map(([name, member]) => [
      name,
      encodeValue(member, referenceOf),
    ]),
  };
}

function textReferencesIn(
  value: EncodedValue,
  found: ConversationBlobReference[] = [],
): readonly ConversationBlobReference[] {
  if (value.kind === "text") found.push(value.reference);
  if (value.kind === "array") for (const item of value.items) textReferencesIn(item, found);
  if (value.kind === "object") for (const [, item] of value.entries) textReferencesIn(item, found);
  return found;
}

export function decodeValue(value: EncodedValue, textOf: ReadonlyMap<string, string>): PlainValue {
  switch (value.kind) {
    case "scalar":
      return value.value;
    case "text":
      return textOf.get(value.reference.hash) ?? null;
    case "array":
      return value.items.map((item) => decodeValue(item, textOf));
    case "object":
      // Defines the members, because assigning "__proto__" would change the prototype.
      return Object.fromEntries(
        value.entries.map(([name, member]) => [name, decodeValue(member, textOf)]),
      );
  }
}

function isList(value: object): value is readonly PlainValue[] {
  return Array.isArray(value);
}
