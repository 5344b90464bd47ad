import { isBlocked } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, DONE, failed, type Outcome } from "@/application/outcome";
import { EMPTY_RUN_STATE } from "@/application/runs/state";
import type {
  ConversationPersistence,
  ConversationSaveItem,
} from "@/application/saving/conversation-persistence";
import type { StoreAccess } from "@/application/state";
import { WEB_SEARCH_UNAVAILABLE_HINT } from "@/application/web-search/state";
import { sameWorkspaceDocument } from "@/application/workspace/document-selection";
import type { Conversation } from "@/domain/conversation/conversation";
import {
  beginConversationSession,
  deleteConversationSession,
  selectConversationSession,
  setConversationWebSearch,
} from "@/domain/conversation/sessions";
import { toAppError } from "@/domain/core/app-error";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { selectAvailableModelId } from "@/domain/models/available-model";
import type { Clipboard } from "@/platform/platform";

export interface ConversationActions {
  startNewConversation(): Promise<Outcome>;
  selectConversation(sessionId: string): Promise<Outcome>;
  deleteConversation(sessionId: string): Promise<Outcome>;
  /** Whether the runs of the open conversation may search the web. */
  selectWebSearch(enabled: boolean): Promise<Outcome>;
  retryConversationSave(): Promise<Outcome>;
  copyConversationMessage(
    of: WorkspaceDocumentSelection | null,
    sessionId: string,
    messageId: string,
  ): Promise<boolean>;
}

interface ConversationActionsOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly conversations: ConversationPersistence;
  readonly clipboard: Clipboard;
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

export function createConversationActions({
  store: { get, set },
  gate,
  conversations,
  clipboard,
  createId,
  now,
}: ConversationActionsOptions): ConversationActions {
  /** Shows a changed conversation while it is saved, and the old one again when that fails. */
  function change({ next, prepare, save, rollBack }: ConversationChange): Promise<Outcome> {
    return gate.run("conversation-change", async () => {
      const before = conversations.captureConversation();
      if (prepare) await prepare();
      set({ conversation: next });
      try {
        await save({ projectId: before.projectId, conversation: next });
      } catch (failure) {
        if (get().conversation === next) {
          rollBack?.(before);
          set({ conversation: before.conversation });
        }
        throw failure;
      }
      if (next.activeSessionId !== before.conversation.activeSessionId) set(EMPTY_RUN_STATE);
    });
  }

  return {
    startNewConversation() {
      const { conversation, modelSettings } = get();
      const model = selectAvailableModelId(modelSettings, conversation.selectedModelId);
      return change({
        next: beginConversationSession(conversation, createId(), now(), model),
        save: (item) => conversations.persistConversationNow(item),
      });
    },

    async selectConversation(sessionId) {
      if (isBlocked(get(), "conversation-change")) return BUSY;
      const { conversation, modelSettings } = get();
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
      const next = deleteConversationSession(get().conversation, sessionId, createId(), now());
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
      const { conversation, webSearchUsable } = get();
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

    async copyConversationMessage(of, sessionId, messageId) {
      const { activeDocument, conversation } = get();
      if (!sameWorkspaceDocument(of, activeDocument)) return false;
      if (conversation.activeSessionId !== sessionId) return false;
      const message = conversation.messages.find(({ id }) => id === messageId);
      if (!message || message.content === "" || message.status === "streaming") return false;
      return clipboard.writeText(message.content).catch(() => false);
    },
  };
}
