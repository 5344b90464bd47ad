import type { StoreAccess } from "@/application/state";
import { catalogViewState } from "@/application/workspace/view-state";
import type {
  LibraryManagementRepository,
  LibraryWorkspace,
} from "@/domain/catalog/library/management";
import { type LibrarySelection, sameLibrarySelection } from "@/domain/catalog/library/selection";
import { withAvailableSelectedModel } from "@/domain/conversation/sessions";
import { toAppError } from "@/domain/core/app-error";
import type { LibraryPersistence } from "./persistence";
import { NO_OPEN_LIBRARY, openLibrarySelection } from "./state";

/** Shows what is on disk of a library. Only `refresh` may be called while the author can type. */
export interface LibraryReload {
  show(loaded: LibraryWorkspace): void;
  close(): void;
  /**
   * Shows a document after a change. Never fails: what can't be read is closed, and says why.
   * `beforeReplacing` sees the last text that was typed.
   */
  showOrClose(selection: LibrarySelection, beforeReplacing?: () => void): Promise<void>;
  /** Reads the open library and the catalog again, keeping the conversation and what was typed. */
  refresh(): Promise<void>;
  refreshCatalog(): Promise<void>;
}

export function createLibraryReload(
  { get, set }: StoreAccess,
  libraries: LibraryManagementRepository,
  { documents, conversations }: LibraryPersistence,
): LibraryReload {
  function show(loaded: LibraryWorkspace): void {
    const { document, conversation: stored } = loaded;
    const projectId = document.selection.libraryId;
    conversations.acceptLoadedConversation({ projectId, conversation: stored });
    const conversation = withAvailableSelectedModel(stored, get().modelSettings);
    set({
      ...NO_OPEN_LIBRARY,
      libraryWorkspace: { ...loaded, conversation },
      libraryDraft: document.content,
    });
  }

  function close(): void {
    documents.cancelScheduledDocument();
    conversations.abandonConversation(conversations.captureConversation());
    set(NO_OPEN_LIBRARY);
  }

  async function showOrClose(
    selection: LibrarySelection,
    beforeReplacing = () => {},
  ): Promise<void> {
    try {
      const loaded = await libraries.load(selection, true);
      beforeReplacing();
      show(loaded);
    } catch (failure) {
      beforeReplacing();
      close();
      set({ lastError: toAppError(failure) });
    }
  }

  async function refresh(): Promise<void> {
    const before = get().libraryWorkspace?.document;
    if (!before) return;
    const loaded = await libraries.load(before.selection);
    const state = get();
    const open = state.libraryWorkspace;
    if (!open || !sameLibrarySelection(openLibrarySelection(state), before.selection)) return;
    const wasEdited = open.document !== before || state.librarySaveState !== "saved";
    const document = wasEdited ? open.document : loaded.document;
    const { conversation, isConversationUnreadable } = open;
    // Without the conversation, the proposals of its session can't be told.
    const proposals = loaded.isConversationUnreadable ? open.proposals : loaded.proposals;
    set({
      libraryWorkspace: {
        ...loaded,
        document,
        conversation,
        isConversationUnreadable,
        proposals,
      },
      ...(!wasEdited && { libraryDraft: document.content }),
    });
    await refreshCatalog();
  }

  async function refreshCatalog(): Promise<void> {
    set(catalogViewState(await libraries.catalog()));
  }

  return { show, close, showOrClose, refresh, refreshCatalog };
}
