import { isLibraryOpen } from "@/application/libraries/state";
import { QuillmereError } from "@/domain/core/app-error";
import { planRun, readyModel } from "./plan";
import { type Chat, createPromptActions, type PromptActionsOptions } from "./prompt-actions";
import { showStoredFacts } from "./stored-facts";
import { WorkspaceRun, type WorkspaceRunOptions } from "./workspace-run";

/** Sending to the writing agent of the open work. */
export function createGenerationActions(options: WorkspaceRunOptions & PromptActionsOptions) {
  const { store, gate, conversations, service, loader, decisions, delegated, now } = options;

  /** Why the open work could not save the prompt. */
  function lockReason(): unknown {
    const { activeDocument } = store.get();
    try {
      if (activeDocument) service.documents.assertTakesMessages(activeDocument.projectId);
      return null;
    } catch (reason) {
      return reason;
    }
  }

  const chat: Chat = {
    isOpen: (state) => !isLibraryOpen(state),
    readyModel,
    recovery: {
      isDue: () => decisions.needsRecovery || lockReason() !== null,
      async run() {
        await gate.reload.retryLockedWork();
        await decisions.retryRecovery();
        const reason = lockReason();
        if (reason !== null) throw reason;
      },
    },

    // The storage refuses a rewrite unless its messages are exactly those that are shown.
    async loadWhatWaitsForReview() {
      await conversations.flushConversation();
      await showStoredFacts(store, service.documents, now());
      const loaded = await loader.loadConversationState();
      if (loaded.status === "failed") {
        throw new QuillmereError(loaded.error.code, loaded.error.message);
      }
      const { messages } = store.get().conversation;
      await delegated.load(messages.flatMap(({ libraryProposalRefs = [] }) => libraryProposalRefs));
    },

    plan(input, ids, rewrittenMessageId) {
      const plan = planRun(store.get(), input, ids);
      const run = new WorkspaceRun(plan, rewrittenMessageId, options);
      return { run, conversation: plan.conversation, state: plan.runState };
    },
  };
  return createPromptActions(chat, options);
}
