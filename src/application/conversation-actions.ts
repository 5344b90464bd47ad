import type { Conversation } from "@/domain/conversation/conversation";
import {
  beginConversationSession,
  deleteConversationSession,
  selectConversationSession,
} from "@/domain/conversation/sessions";
import { toAppError } from "@/domain/core/app-error";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { selectAvailableModelId } from "@/domain/models/available-model";
import type { Clipboard } from "@/platform/platform";
import { sameWorkspaceDocument } from "./document-selection";
import type { ConversationSaveItem } from "./saving/conversation-persistence";
import type { WorkspacePersistence } from "./saving/workspace-persistence";
import { canChangeWorkspace, type StoreAccess } from "./state";

/** Each tells whether it was done; what failed is in `lastError`. */
export interface ConversationActions {
  startNewConversation(): Promise<boolean>;
  selectConversation(sessionId: string): Promise<boolean>;
  deleteConversation(sessionId: string): Promise<boolean>;
  retryConversationSave(): Promise<boolean>;
  copyConversationMessage(
    of: WorkspaceDocumentSelection | null,
    sessionId: string,
    messageId: string,
  ): Promise<boolean>;
}

interface ConversationActionsOptions {
  readonly store: StoreAccess;
  readonly persistence: WorkspacePersistence;
  readonly clipboard: Clipboard;
  createId(): string;
  now(): string;
}

interface ConversationChange {
  readonly next: Conversation;
  /** What must be done before the change is shown. */
  prepare?(): Promise<void>;
  save(item: ConversationSaveItem): Promise<void>;
  takeBack?(before: ConversationSaveItem): void;
}

export function createConversationActions({
  store: { get, set },
  persistence: { documents, conversations },
  clipboard,
  createId,
  now,
}: ConversationActionsOptions): ConversationActions {
  /** Shows a changed conversation while it is saved; one that can't be saved gives way to the old. */
  async function change({ next, prepare, save, takeBack }: ConversationChange): Promise<boolean> {
    const { activeDocument } = get();
    const before = conversations.captureConversation();
    set({ isSwitchingWorkspace: true, lastError: null });
    try {
      if (prepare) await prepare();
      set({ conversation: next });
      await save({ projectId: before.projectId, conversation: next });
      return true;
    } catch (failure) {
      const isStillShown =
        sameWorkspaceDocument(get().activeDocument, activeDocument) && get().conversation === next;
      if (isStillShown) {
        takeBack?.(before);
        set({ conversation: before.conversation });
      }
      set({ lastError: toAppError(failure) });
      return false;
    } finally {
      set({ isSwitchingWorkspace: false });
    }
  }

  return {
    async startNewConversation() {
      if (!canChangeWorkspace(get())) return false;
      const { conversation, modelSettings } = get();
      const model = selectAvailableModelId(modelSettings, conversation.selectedModelId);
      return change({
        next: beginConversationSession(conversation, createId(), now(), model),
        save: (item) => conversations.persistConversationNow(item),
      });
    },

    async selectConversation(sessionId) {
      if (!canChangeWorkspace(get())) return false;
      const { conversation, modelSettings } = get();
      const chosen = selectConversationSession(conversation, sessionId, now());
      if (chosen === null || chosen === conversation) return chosen !== null;
      const selectedModelId = selectAvailableModelId(modelSettings, chosen.selectedModelId);
      return change({
        next: { ...chosen, selectedModelId },
        save: (item) => conversations.persistConversationNow(item),
      });
    },

    async deleteConversation(sessionId) {
      if (!canChangeWorkspace(get())) return false;
      const next = deleteConversationSession(get().conversation, sessionId, createId(), now());
      if (next === null) return false;
      return change({
        next,
        prepare: async () => {
          if (get().saveState !== "saved") await documents.flushDocument();
        },
        save: (item) => conversations.replaceConversation(item),
        takeBack: (before) => conversations.restoreConversation(before),
      });
    },

    async retryConversationSave() {
      if (!canChangeWorkspace(get())) return false;
      return conversations.flushConversation().then(
        () => true,
        () => false, // the save state shows why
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
