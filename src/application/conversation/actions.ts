import { isBlocked } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, DONE, failed, type Outcome } from "@/application/outcome";
import { EMPTY_RUN_STATE } from "@/application/runs/state";
import type {
  ConversationPersistence,
  ConversationSaveItem,
} from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { WEB_SEARCH_UNAVAILABLE_HINT } from "@/application/web-search/state";
import {
  type Conversation,
  type ConversationSession,
  isUnread,
} from "@/domain/conversation/conversation";
import { withWholeContent } from "@/domain/conversation/replies/steps";
import {
  beginConversationSession,
  type DeletionReach,
  deleteConversationSession,
  selectConversationSession,
  setConversationWebSearch,
  withReadSession,
} from "@/domain/conversation/sessions";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import { selectAvailableModelId } from "@/domain/models/settings";
import type { Clipboard } from "@/platform/platform";
import {
  type ChatTarget,
  isOpenChat,
  openConversation,
  UNREADABLE_CONVERSATION,
} from "./open-chat";

export interface ConversationActions {
  /** What the history shows of an earlier session. It fails when that can't be read. */
  readConversationExcerpt(sessionId: string): Promise<ConversationSession | null>;
  startNewConversation(): Promise<Outcome>;
  selectConversation(sessionId: string): Promise<Outcome>;
  deleteConversation(sessionId: string): Promise<Outcome>;
  /** Of the open library or work. The conversations of libraries aren't synced. */
  conversationDeletionReach(sessionId: string): Promise<DeletionReach>;
  /** Whether the runs of the open conversation may search the web. */
  selectWebSearch(enabled: boolean): Promise<Outcome>;
  retryConversationSave(): Promise<Outcome>;
  /** Keeps what is in a composer; an empty text ends it. */
  setUnsentPrompt(key: string, text: string): void;
  copyConversationMessage(
    target: ChatTarget,
    sessionId: string,
    messageId: string,
  ): Promise<boolean>;
}

interface ConversationActionsOptions {
  readonly store: StoreAccess;
  readonly gate: Pick<WorkspaceGate, "run" | "refuse" | "flushDocument">;
  readonly conversations: ConversationPersistence;
  readonly clipboard: Clipboard;
  readonly service: Pick<QuillmereService, "promptsJournal"> & {
    readonly workspace: Pick<
      QuillmereService["workspace"],
      "deletionReach" | "prepareSessionDeletion"
    >;
  };
  createId(): string;
  now(): string;
}

interface SessionActionsOptions extends Omit<ConversationActionsOptions, "clipboard" | "service"> {
  beforeDeletion?(sessionId: string): Promise<void>;
}

interface ConversationChange {
  /** Or how to get it, while no prompt can be sent and nothing else can change. */
  readonly next: Conversation | (() => Promise<Conversation>);
  /** What must be done before the change is shown. */
  prepare?(): Promise<void>;
  save(item: ConversationSaveItem): Promise<void>;
  rollBack?(before: ConversationSaveItem): void;
}

const NO_SUCH_SESSION: AppError = { code: "busy", message: "该对话已不存在。" };

export function createConversationActions(
  options: ConversationActionsOptions,
): ConversationActions {
  const { store, clipboard, service } = options;
  return {
    ...createSessionActions({
      ...options,
      async beforeDeletion(sessionId) {
        const { activeDocument } = store.get();
        if (activeDocument) {
          await service.workspace.prepareSessionDeletion(activeDocument, sessionId);
        }
      },
    }),

    async conversationDeletionReach(sessionId) {
      const { activeDocument, libraryWorkspace } = store.get();
      if (libraryWorkspace || !activeDocument) return "this device";
      return service.workspace.deletionReach(activeDocument, sessionId);
    },

    setUnsentPrompt(key, text) {
      const { unsentPrompts } = store.get();
      if ((unsentPrompts.get(key) ?? "") === text) return;
      const changed = new Map(unsentPrompts);
      if (text === "") changed.delete(key);
      else changed.set(key, text);
      store.set({ unsentPrompts: changed });
      // The journal may hold it since the app was last away, and must not bring back a sent prompt.
      if (text === "") service.promptsJournal.write(changed);
    },

    async copyConversationMessage(target, sessionId, messageId) {
      const conversation = openConversation(store.get());
      if (!isOpenChat(store.get(), target) || conversation.activeSessionId !== sessionId)
        return false;
      const message = conversation.messages.find(({ id }) => id === messageId);
      if (!message || message.content === "" || message.status === "streaming") return false;
      return clipboard.writeText(withWholeContent(message).content).catch(() => false);
    },
  };
}

/** Changes the conversation that `conversations` keeps: a work's, or a library's. */
export function createSessionActions({
  store: { get, set },
  gate,
  conversations,
  createId,
  now,
  beforeDeletion,
}: SessionActionsOptions): Omit<
  ConversationActions,
  "copyConversationMessage" | "setUnsentPrompt" | "conversationDeletionReach"
> {
  /** Shows a changed conversation while it is saved, and the old one again when that fails. */
  async function change(change: ConversationChange): Promise<Outcome> {
    const { prepare, save, rollBack } = change;
    if (conversations.shown.isUnreadable) return gate.refuse(UNREADABLE_CONVERSATION);
    return gate.run("conversation-change", async () => {
      const before = conversations.captureConversation();
      if (prepare) await prepare();
      const next = typeof change.next === "function" ? await change.next() : change.next;
      conversations.showConversation(next);
      try {
        await save({ projectId: before.projectId, conversation: next });
      } catch (failure) {
        if (conversations.shown.conversation === next) {
          rollBack?.(before);
          conversations.showConversation(before.conversation);
        }
        throw failure;
      }
      if (next.activeSessionId !== before.conversation.activeSessionId) set(EMPTY_RUN_STATE);
    });
  }

  /** The shown conversation with an earlier session open. That one may have to be read first. */
  async function withSessionOpen(sessionId: string): Promise<Conversation> {
    const { history } = conversations.shown.conversation;
    const isToBeRead = history.filter(isUnread).some(({ id }) => id === sessionId);
    const session = isToBeRead ? await conversations.readSession(sessionId, "whole") : null;
    const { conversation } = conversations.shown;
    const withMessages = session ? withReadSession(conversation, session) : conversation;
    const opened = selectConversationSession(withMessages, sessionId, now());
    if (opened === null) throw new QuillmereError(NO_SUCH_SESSION.code, NO_SUCH_SESSION.message);
    const selectedModelId = selectAvailableModelId(get().modelSettings, opened.selectedModelId);
    return { ...opened, selectedModelId };
  }

  return {
    readConversationExcerpt: (sessionId) => conversations.readSession(sessionId, "excerpt"),

    startNewConversation() {
      const { modelSettings } = get();
      const { conversation } = conversations.shown;
      const model = selectAvailableModelId(modelSettings, conversation.selectedModelId);
      return change({
        next: beginConversationSession(conversation, createId(), now(), model),
        save: (item) => conversations.persistConversationNow(item),
      });
    },

    async selectConversation(sessionId) {
      if (isBlocked(get(), "conversation-change")) return BUSY;
      if (sessionId === conversations.shown.conversation.activeSessionId) return DONE;
      return change({
        next: () => withSessionOpen(sessionId),
        save: (item) => conversations.persistConversationNow(item),
      });
    },

    async deleteConversation(sessionId) {
      if (isBlocked(get(), "conversation-change")) return BUSY;
      const { conversation } = conversations.shown;
      const next = deleteConversationSession(conversation, sessionId, createId(), now());
      if (next === null) return failed(NO_SUCH_SESSION);
      return change({
        next,
        async prepare() {
          await gate.flushDocument();
          await beforeDeletion?.(sessionId);
        },
        save: (item) => conversations.replaceConversation(item),
        rollBack: (before) => conversations.restoreConversation(before),
      });
    },

    async selectWebSearch(enabled) {
      if (isBlocked(get(), "conversation-change")) return BUSY;
      const { webSearchUsable } = get();
      const { conversation } = conversations.shown;
      const next = setConversationWebSearch(conversation, enabled, now());
      if (next === conversation) return DONE;
      if (enabled && !webSearchUsable) {
        return gate.refuse({ code: "configuration", message: `${WEB_SEARCH_UNAVAILABLE_HINT}。` });
      }
      return change({
        next,
        save: (item) => conversations.persistConversationNow(item),
        rollBack: (before) => conversations.restoreConversation(before),
      });
    },

    async retryConversationSave() {
      if (isBlocked(get(), "conversation-save")) return BUSY;
      return conversations.flushConversation().then(
        () => DONE,
        (failure) => failed(toAppError(failure)),
      );
    },
  };
}
