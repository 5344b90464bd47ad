/*
 * Switches the model of the open conversation: the choice appears in the store at once, and its
 * write joins a queue kept for each project. Writes in a queue run one after another, and each
 * notes the model it saved, so that a failure can return to the last choice that reached storage.
 * Because time passes before a write runs, it checks again that the same project and session are
 * open and that nothing blocks the choice. Failures come back as outcomes and are put in
 * `lastError` only when no newer choice replaces the failed one.
 */
import { isBlocked } from "@/application/busy-flags";
import { BUSY, DONE, failed, type Outcome } from "@/application/outcome";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { StoreAccess } from "@/application/state";
import { toAppError } from "@/domain/core/app-error";
import { findModelConfig, isSelectableModel } from "@/domain/models/settings";

interface ModelSelectionOptions {
  readonly store: StoreAccess;
  readonly conversations: ConversationPersistence;
  now(): string;
}

interface Selection {
  readonly modelId: string;
  readonly projectId: string | null;
  readonly sessionId: string;
}

/** The selections of one project that are still being written, one after another. */
interface SelectionChain {
  /** What a failed write rolls back to. */
  persistedModelId: string;
  /**
   * Settles with the outcome of the write queued last; the next write is chained onto it.
   */
  tail: Promise<Outcome>;
  pending: number;
}

const NOT_SELECTABLE = failed({ code: "configuration", message: "所选模型已不可用。" });

/** A choice is shown at once and saved afterwards; only the latest is undone when that fails. */
export function createModelSelection({
  store: { get, set },
  conversations,
  now,
}: ModelSelectionOptions): (modelId: string) => Promise<Outcome> {
  // Holds an entry only while writes are pending. A conversation without a project uses `null` as
  // its key.
  const chains = new Map<string | null, SelectionChain>();
  const shown = () => conversations.captureConversation().conversation;

  async function selectModel(modelId: string): Promise<Outcome> {
    if (isBlocked(get(), "model-choice")) return BUSY;
    const model = findModelConfig(get().modelSettings, modelId);
    if (!model || !isSelectableModel(model)) return NOT_SELECTABLE;
    const { projectId, conversation } = conversations.captureConversation();
    // The shown model counts, so picking it again while its write is still pending queues nothing
    // more.
    if (conversation.selectedModelId === modelId) return DONE;

    show(modelId);
    set({ lastError: null });
    // A running chain keeps its own `persistedModelId`, because the model shown may not be saved
    // yet. If A is saved and the writes of B and then C both fail, the rollback goes to A and not
    // to B.
    const chain = chains.get(projectId) ?? {
      persistedModelId: conversation.selectedModelId,
      tail: Promise.resolve(DONE),
      pending: 0,
    };
    chains.set(projectId, chain);
    const selection = { modelId, projectId, sessionId: conversation.activeSessionId };
    chain.pending += 1;
    chain.tail = chain.tail
      .then(() => write(selection, chain))
      .finally(() => {
        // Counted down only after `write` has settled, so a write still counts itself while it
        // runs. Dropping the empty chain makes the next choice take its starting point from the
        // conversation again.
        chain.pending -= 1;
        if (chain.pending === 0) chains.delete(projectId);
      });
    return chain.tail;
  }

  async function write(selection: Selection, chain: SelectionChain): Promise<Outcome> {
    // A change that holds the gate may be replacing the conversation; the next flush saves the choice.
    if (!isStillOpen(selection) || isBlocked(get(), "model-choice")) return DONE;
    const { modelId } = selection;
    const item = conversations.captureConversation();
    // When a newer choice is on screen already, this write saves a copy with its own model, so
    // that `persistedModelId` names what was really stored.
    const isShown = item.conversation.selectedModelId === modelId;
    try {
      await conversations.persistConversationNow(
        isShown
          ? item
          : { ...item, conversation: { ...item.conversation, selectedModelId: modelId } },
      );
      chain.persistedModelId = modelId;
      return DONE;
    } catch (failure) {
      return rollBack(selection, chain, failure);
    }
  }

  function rollBack(selection: Selection, chain: SelectionChain, failure: unknown): Outcome {
    // The choice belongs to a conversation that is no longer open, so there is nothing on screen
    // to undo.
    if (!isStillOpen(selection)) return DONE;
    // The failed write is itself one of the pending ones, so more than 1 means that a later write
    // is waiting.
    if (chain.pending > 1 || shown().selectedModelId !== selection.modelId) {
      set({ lastError: null }); // a later write carries the newer choice
      return DONE;
    }
    const error = toAppError(failure);
    show(chain.persistedModelId);
    set({ lastError: error });
    return failed(error);
  }

  function show(selectedModelId: string): void {
    conversations.showConversation({ ...shown(), selectedModelId, updatedAt: now() });
  }

  function isStillOpen({ projectId, sessionId }: Selection): boolean {
    const open = conversations.captureConversation();
    return open.projectId === projectId && open.conversation.activeSessionId === sessionId;
  }

  return selectModel;
}
