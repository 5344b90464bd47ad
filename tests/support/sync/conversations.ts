// Devices that sync the conversation of one book: the real engine, port and state file, over a
// storage and a conversation in memory.
import { randomUUID } from "node:crypto";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  type Conversation,
  conversationSchema,
  createEmptyConversation,
  isRead,
} from "@/domain/conversation/conversation";
import {
  beginConversationSession,
  conversationSessions,
  deleteConversationSession,
  selectConversationSession,
} from "@/domain/conversation/sessions";
import { parse } from "@/domain/core/schema";
import { memoryPlatform } from "@/platform/memory/platform";
import { createConversationSync } from "@/services/sync/conversations/service";
import { DeviceSyncService } from "@/services/sync/service";
import {
  type ConversationSyncAccess,
  immediateConversationLease,
  mobileConversationPort,
} from "@/storage/sync/conversations/port";
import { MobileConversationSyncStateStore } from "@/storage/sync/conversations/state-store";
import { storageOn } from "../storage/files";
import { MemorySyncStorage, SyncDevice, syncItem } from "./devices";

export const BOOK_KEY = "book:雨";

export class ChattingDevice extends SyncDevice {
  readonly platform = memoryPlatform();
  readonly files = storageOn(this.platform);
  readonly store = new MobileConversationSyncStateStore(this.files.backend, this.files.writer);
  conversation = this.emptyConversation();
  isBusy = false;
  /** The session whose messages the device fails to read. */
  damagedSession: string | null = null;
  /** Runs where the store's gate would, before a conversation is written. */
  gate: () => void = () => {};

  constructor(name: string, storage: MemorySyncStorage) {
    super(name, storage);
    const { hashNatively: hash, id: createId, now } = this.options.runtime;
    const withSyncWrite = async (work: () => Promise<void>) => {
      this.gate();
      await work();
    };
    const access = this.access();
    const conversations = createConversationSync({
      store: this.store,
      port: (key) => mobileConversationPort({ key, access, hash, createId, now, withSyncWrite }),
      lease: immediateConversationLease,
      busy: () => this.isBusy,
    });
    this.service = new DeviceSyncService(this.options, conversations);
  }

  /** Adds a message, whose text is also its id, to a session that is opened or begun for it. */
  say(sessionId: string, content: string, changes: Partial<ChatMessage> = {}): void {
    const createdAt = this.options.runtime.now();
    const fixed = { role: "user", status: "complete", proposalIds: [] } as const;
    const message = { ...fixed, id: content, content, createdAt, ...changes };
    const opened =
      selectConversationSession(this.conversation, sessionId, createdAt) ??
      beginConversationSession(this.conversation, sessionId, createdAt);
    const messages = [...opened.messages, message];
    this.conversation = { ...opened, messages, updatedAt: createdAt };
  }

  deleteSession(id: string): void {
    const now = this.options.runtime.now();
    const { conversation } = this;
    this.conversation =
      deleteConversationSession(conversation, id, randomUUID(), now) ?? conversation;
  }

  deleteWork(): void {
    this.items.delete(BOOK_KEY);
    this.conversation = this.emptyConversation();
  }

  /** The texts of each session, by its id. */
  chats(): Record<string, string[]> {
    const sessions = conversationSessions(this.conversation).filter(isRead);
    return Object.fromEntries(sessions.map((s) => [s.id, s.messages.map((m) => m.content)]));
  }

  async issueCodes(): Promise<string[]> {
    return (await this.service.status()).conversations?.issues.map(({ code }) => code) ?? [];
  }

  private emptyConversation(): Conversation {
    return createEmptyConversation("2030-01-01T00:00:00.000Z", "", randomUUID());
  }

  private access(): ConversationSyncAccess {
    const raw = () => JSON.stringify(this.conversation);
    return {
      target: async (key) =>
        this.items.has(key) ? { workspaceType: "short", projectId: key } : null,
      list: async () =>
        conversationSessions(this.conversation)
          .filter(isRead)
          .map((session) => ({
            id: session.id,
            version: JSON.stringify(session),
            updatedAt: session.updatedAt,
            messageIds: session.messages.map(({ id }) => id),
          })),
      revisions: async () => new Map(),
      readSession: async (_, id) => {
        if (id === this.damagedSession) throw new Error("The session is damaged.");
        return (
          conversationSessions(this.conversation)
            .filter(isRead)
            .find((session) => session.id === id) ?? null
        );
      },
      read: async () => ({ conversation: this.conversation, raw: raw() }),
      replace: async (_, expected, conversation) => {
        if (expected !== raw()) return "changed";
        this.conversation = parse(conversationSchema, conversation);
        return "applied";
      },
      proposals: async () => new Map(),
    };
  }
}

/** Three devices on one clock that hold the book and have its conversation switched on. */
export async function chattingDevices() {
  const storage = new MemorySyncStorage();
  let time = Date.parse("2030-01-01T00:00:00Z");
  async function joined(name: string) {
    const device = new ChattingDevice(name, storage);
    await device.platform.claimWorkspace();
    device.options.runtime.now = () => new Date(time++).toISOString();
    await device.join();
    if (name === "甲") device.add(syncItem("book", "雨"));
    await device.sync();
    await device.service.configureConversations([BOOK_KEY]);
    return device;
  }
  return { storage, a: await joined("甲"), b: await joined("乙"), c: await joined("丙") };
}

export async function syncInOrder(...devices: readonly ChattingDevice[]): Promise<void> {
  for (const device of devices) await device.sync();
}
