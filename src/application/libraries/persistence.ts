import {
  ConversationPersistence,
  type ConversationSlot,
} from "@/application/saving/conversation-persistence";
import { DocumentPersistence, type DocumentSlot } from "@/application/saving/document-persistence";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import {
  type LibraryDocument,
  type LibraryManagementRepository,
  StaleLibraryDocumentError,
} from "@/domain/catalog/library/management";
import {
  type LibrarySelection,
  libraryDocumentId,
  sameLibrarySelection,
} from "@/domain/catalog/library/selection";
import { isLibraryOpen, openLibrarySelection } from "./state";

/** The debounced saving of the open library's document and conversation. */
export interface LibraryPersistence {
  readonly documents: DocumentPersistence<LibrarySelection | null>;
  readonly conversations: ConversationPersistence;
  /** Saves both, and each even when the other fails. With no library open it does nothing. */
  flush(): Promise<void>;
  flushDocument(): Promise<void>;
  /** Also journals the text first, for when the app may soon be gone. Never fails. */
  flushBeforeLeaving(): Promise<void>;
}

export function createLibraryPersistence(
  store: StoreAccess,
  { libraryManagement, textJournal }: Pick<QuillmereService, "libraryManagement" | "textJournal">,
): LibraryPersistence {
  const documentSlot = libraryDocumentSlot(store, libraryManagement);
  const documents = new DocumentPersistence(store, documentSlot, textJournal);
  const conversationSlot = libraryConversationSlot(store, libraryManagement);
  const conversations = new ConversationPersistence(store, conversationSlot);
  const isUnsaved = () => store.get().librarySaveState !== "saved";

  async function flushDocument(): Promise<void> {
    if (isUnsaved()) await documents.flushDocument();
  }

  async function flushConversation(): Promise<void> {
    if (isLibraryOpen(store.get())) await conversations.flushConversation();
  }

  return {
    documents,
    conversations,
    flushDocument,
    async flush() {
      try {
        await flushDocument();
      } finally {
        await flushConversation();
      }
    },
    async flushBeforeLeaving() {
      await Promise.allSettled([isUnsaved() && documents.journalAndFlush(), flushConversation()]);
    },
  };
}

function libraryDocumentSlot(
  { get, set }: StoreAccess,
  libraries: LibraryManagementRepository,
): DocumentSlot<LibrarySelection | null> {
  /** False when the document has been closed since. */
  function showStored(document: LibraryDocument): boolean {
    const { libraryWorkspace: workspace } = get();
    const isOpen = sameLibrarySelection(openLibrarySelection(get()), document.selection);
    if (workspace && isOpen) set({ libraryWorkspace: { ...workspace, document } });
    return isOpen;
  }

  return {
    textField: "libraryDraft",
    saveStateField: "librarySaveState",
    selection: openLibrarySelection,
    keyOf: (selection) => (selection ? libraryDocumentId(selection) : ""),
    isStale: () => false, // a save finds out, and carries over what was typed
    async write({ selection, content }) {
      const open = get().libraryWorkspace?.document;
      if (!open || !sameLibrarySelection(open.selection, selection)) return undefined;
      try {
        showStored(await libraries.saveDocument(open.selection, content, open.revision));
        return undefined;
      } catch (failure) {
        if (!(failure instanceof StaleLibraryDocumentError)) throw failure;
        const stored = await libraries.loadDocument(open.selection);
        if (!showStored(stored)) return undefined; // whoever closed it has kept what was typed
        // A text that has lost its end, or all, may be a damaged file, and the editor has the only copy.
        const mayBeDamaged = stored.isDamaged || open.content.startsWith(stored.content);
        return mayBeDamaged ? open.content : stored.content;
      }
    },
  };
}

function libraryConversationSlot(
  { get }: StoreAccess,
  libraries: LibraryManagementRepository,
): ConversationSlot {
  return {
    saveStateField: "libraryConversationSaveState",
    saveErrorField: "libraryConversationSaveError",
    // With no library open, the null id matches no save that is still under way.
    read: ({ libraryWorkspace, conversation }) => ({
      projectId: libraryWorkspace?.document.selection.libraryId ?? null,
      conversation: libraryWorkspace?.conversation ?? conversation,
      isUnreadable: libraryWorkspace?.isConversationUnreadable === true,
    }),
    showing: ({ libraryWorkspace }, conversation) => ({
      libraryWorkspace: libraryWorkspace && { ...libraryWorkspace, conversation },
    }),
    async write({ projectId, conversation, writeOptions }) {
      const open = openLibrarySelection(get());
      // A library is closed with a save pending only when it is gone.
      if (open?.libraryId !== projectId) return;
      await libraries.saveConversation(open, conversation, writeOptions);
    },
    async readSession(state, sessionId, part) {
      const open = openLibrarySelection(state);
      return open && libraries.readSession(open, sessionId, part);
    },
  };
}
