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
  deleteConversationSession,
  selectConversationSession,
  setConversationWebSearch,
  withReadSession,
} from "@/domain/conversation/sessions";
import { toAppError } from "@/domain/core/app-error";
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
  readonly service: Pick<QuillmereService, "promptsJournal">;
  createId(): string;
  now(): string;
}

interface ConversationChange {
  readonly next: Conversation;
  /** What must be done before the change is shown. */
  prepare?(): Promise<void>;
  save(item: ConversationSaveItem): Promise<void>;
  rollBack?(before: ConversationSaveItem): void;
}

const NO_SUCH_SESSION = failed({ code: "busy", message: "该对话已不存在。" });

export function createConversationActions(
  options: ConversationActionsOptions,
): ConversationActions {
  const { store, clipboard, service } = options;
  return {
    ...createSessionActions(options),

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
}: Omit<ConversationActionsOptions, "clipboard" | "service">): Omit<
  ConversationActions,
  "copyConversationMessage" | "setUnsentPrompt"
> {
  /** Shows a changed conversation while it is saved, and the old one again when that fails. */
  async function change(change: ConversationChange): Promise<Outcome> {
    const { next, prepare, save, rollBack } = change;
    if (conversations.shown.isUnreadable) return gate.refuse(UNREADABLE_CONVERSATION);
    return gate.run("conversation-change", async () => {
      const before = conversations.captureConversation();
      if (prepare) await prepare();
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

  /** The shown conversation; null when it has changed while the session was read. */
  async function withSessionRead(sessionId: string): Promise<Conversation | null> {
    const { history } = conversations.shown.conversation;
    const unread = history.filter(isUnread).find(({ id }) => id === sessionId);
    if (unread === undefined) return conversations.shown.conversation;
    const session = await conversations.readSession(sessionId, "whole");
    const { conversation } = conversations.shown;
    if (!conversation.history.includes(unread)) return null;
    return session ? withReadSession(conversation, session) : conversation;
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
      const { modelSettings } = get();
      let conversation: Conversation | null;
      try {
        conversation = await withSessionRead(sessionId);
      } catch (failure) {
        return gate.refuse(toAppError(failure));
      }
      if (conversation === null) return BUSY;
      const chosen = selectConversationSession(conversation, sessionId, now());
      if (chosen === null) return NO_SUCH_SESSION;
      if (chosen === conversation) return DONE;
      const selectedModelId = selectAvailableModelId(modelSettings, chosen.selectedModelId);
      return change({
        next: { ...chosen, selectedModelId },
        save: (item) => conversations.persistConversationNow(item),
      });
    },

    async deleteConversation(sessionId) {
      if (isBlocked(get(), "conversation-change")) return BUSY;
      const { conversation } = conversations.shown;
      const next = deleteConversationSession(conversation, sessionId, createId(), now());
      if (next === null) return NO_SUCH_SESSION;
      return change({
        next,
        prepare: () => gate.flushDocument(),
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
