/*
 * Keeps what this device remembers of conversation sync in one JSON file, checked against the
 * schema both when it is read and when it is written. A read loads the text each time and parses
 * it only if it differs from the cached text. Forgetting sessions builds a filtered copy of the
 * state and writes the whole file again.
 */
import { parse } from "@/domain/core/schema";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import {
  type ConversationSyncLocalState,
  conversationSyncLocalStateSchema,
} from "@/domain/sync/conversations/local-state";
import type { ConversationSyncStateStore } from "@/domain/sync/conversations/ports";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { nullIfDamaged } from "@/storage/files/validated-json";

export const CONVERSATION_SYNC_STATE_PATH = "config/device-sync-conversations.json";

/** A damaged file is never reset: reading fails until the author has it set aside. */
export class MobileConversationSyncStateStore implements ConversationSyncStateStore {
  /** Valid while the file has the same text. */
  private cached: { readonly raw: string; readonly state: ConversationSyncLocalState } | null =
    null;

  constructor(
    private readonly backend: FileTreeBackend,
    private readonly writer: AtomicFileWriter,
  ) {}

  async read(): Promise<ConversationSyncLocalState | null> {
    if (!(await this.backend.exists(CONVERSATION_SYNC_STATE_PATH))) return null;
    const raw = await this.backend.read(CONVERSATION_SYNC_STATE_PATH);
    if (this.cached?.raw !== raw) {
      this.cached = { raw, state: parse(conversationSyncLocalStateSchema, JSON.parse(raw)) };
    }
    return this.cached.state;
  }

  async write(state: ConversationSyncLocalState): Promise<void> {
    const valid = parse(conversationSyncLocalStateSchema, state);
    const raw = stableSyncJson(valid);
    // Nothing is cached while the write runs or after it has failed, so the next read parses
    // whatever text the file then holds.
    this.cached = null;
    await this.writer.write(CONVERSATION_SYNC_STATE_PATH, raw);
    this.cached = { raw, state: valid };
  }

  async forgetSessions(key?: string, sessionId?: string): Promise<void> {
    // A damaged state publishes nothing, so it needn't keep works from being written.
    const state = await this.read().catch(nullIfDamaged);
    if (state === null) return;
    // The merged entries are emptied even when just one session is forgotten.
    await this.write({ ...state, books: booksWithout(state.books, key, sessionId), merged: {} });
  }
}

type Books = ConversationSyncLocalState["books"];

/**
 * From { a: { s1, s2 }, b }, no key gives {}, key a gives { b }, and a with s1 gives b and a with
 * s2 alone. An unknown key changes nothing, and a book that loses its last session stays with
 * none.
 */
function booksWithout(books: Books, key?: string, sessionId?: string): Books {
  if (key === undefined) return {};
  const { [key]: book, ...others } = books;
  if (book === undefined || sessionId === undefined) return others;
  const { [sessionId]: _, ...sessions } = book.sessions;
  return { ...others, [key]: { sessions } };
}
