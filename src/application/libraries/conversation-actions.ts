/*
 * Gives the open library its own conversation by running the shared session actions against the
 * library's store, persistence and gate. The gate handed to those actions wraps each change: it
 * flushes pending work, runs the change, and reloads the proposals if another session has become
 * active. Actions that change something are turned away with BUSY while no library is open.
 * Setting a conversation aside bypasses the shared actions and reloads the library afterwards.
 */
import { createSessionActions } from "@/application/conversation/actions";
import { createModelSelection } from "@/application/models/selection";
import { BUSY, type Outcome } from "@/application/outcome";
import type { ConversationSession } from "@/domain/conversation/conversation";
import type { LibraryContext } from "./context";
import { isLibraryOpen, openLibrarySelection } from "./state";

export interface LibraryConversationActions {
  readLibraryConversationExcerpt(sessionId: string): Promise<ConversationSession | null>;
  newLibraryConversation(): Promise<Outcome>;
  selectLibraryConversation(sessionId: string): Promise<Outcome>;
  deleteLibraryConversation(sessionId: string): Promise<Outcome>;
  /** Keeps the library's unreadable conversation under another name, and begins a new one. */
  setLibraryConversationAside(): Promise<Outcome>;
  selectLibraryWebSearch(enabled: boolean): Promise<Outcome>;
  selectLibraryModel(modelId: string): Promise<Outcome>;
}

/** The work's conversation actions, on the conversation of the open library. */
export function createLibraryConversationActions(
  context: LibraryContext,
): LibraryConversationActions {
  const { store, gate, persistence, reload, service, createId, now } = context;
  const { conversations, flushDocument } = persistence;
  const sessions = createSessionActions({
    store,
    conversations,
    createId,
    now,
    gate: {
      flushDocument,
      refuse: (error) => gate.refuse(error),
      run: (activity, change) =>
        gate.runLibrary(activity, async () => {
          await persistence.flush();
          const sessionId = conversations.shown.conversation.activeSessionId;
          const result = await change();
          // Comparing ids leaves the proposals alone when the session stays the same, as after a
          // switch of the web search. A load that fails is only reported, because the change
          // itself has already succeeded.
          if (sessionId !== conversations.shown.conversation.activeSessionId) {
            await loadSessionProposals(context).catch((failure) => gate.report(failure));
          }
          return result;
        }),
    },
  });
  // The check runs at each call, not when the actions are built, since libraries open and close
  // during the life of the store.
  const whileOpen =
    <Args extends unknown[]>(action: (...args: Args) => Promise<Outcome>) =>
    async (...args: Args) =>
      isLibraryOpen(store.get()) ? action(...args) : BUSY;

  return {
    readLibraryConversationExcerpt: sessions.readConversationExcerpt,
    newLibraryConversation: whileOpen(sessions.startNewConversation),
    selectLibraryConversation: whileOpen(sessions.selectConversation),
    deleteLibraryConversation: whileOpen(sessions.deleteConversation),
    setLibraryConversationAside: () =>
      gate.runLibrary("library-change", async () => {
        await persistence.flush();
        // Read after the flush, because the open library may have changed during that wait.
        const library = openLibrarySelection(store.get());
        if (library === null) return;
        await service.libraryManagement.setConversationAside(library);
        await reload.showOrClose(library);
      }),
    selectLibraryWebSearch: whileOpen(sessions.selectWebSearch),
    selectLibraryModel: whileOpen(createModelSelection({ store, conversations, now })),
  };
}

/** The workspace holds only the proposals of its active session. */
export async function loadSessionProposals({ store, service }: LibraryContext): Promise<void> {
  const library = openLibrarySelection(store.get());
  const sessionId = store.get().libraryWorkspace?.conversation.activeSessionId;
  if (!library || sessionId === undefined) return;
  const proposals = await service.libraryManagement.loadProposals(library, sessionId);
  // The workspace is read again after the load, so that spreading it keeps whatever changed in the
  // meantime.
  const workspace = store.get().libraryWorkspace;
  if (workspace) store.set({ libraryWorkspace: { ...workspace, proposals } });
}
