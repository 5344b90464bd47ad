/*
 * Connects the open document, its conversation and the index times to the store and to storage.
 * The slots tell the persistence classes which state fields to read and where to report, and
 * choose the target of a write: the open work, or the root when there is none. One index times
 * object is shared between the document slot, which schedules it, and the caller, who receives it
 * with the other two.
 */
import { isOpenDocumentStale } from "@/application/busy-flags";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { workspaceDocumentKey } from "@/application/workspace/document-selection";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { ConversationPersistence, type ConversationSlot } from "./conversation-persistence";
import { DocumentPersistence, type DocumentSlot } from "./document-persistence";
import { IndexTimesPersistence } from "./index-times";

/** The debounced saving of the open document and its conversation. */
export interface WorkspacePersistence {
  readonly documents: DocumentPersistence;
  readonly conversations: ConversationPersistence;
  readonly indexTimes: IndexTimesPersistence;
}

type WorkspaceStorage = Pick<QuillmereService, "root" | "documents" | "textJournal">;

/**
 * Narrower than the storage of the coordinator, so a caller that needs only the conversation slot
 * can build it without a text journal or document saving.
 */
interface ConversationStorage {
  readonly root: Pick<QuillmereService["root"], "saveConversation">;
  readonly documents: Pick<QuillmereService["documents"], "saveConversation" | "readSession">;
}

export function createWorkspacePersistenceCoordinator(
  store: StoreAccess,
  storage: WorkspaceStorage,
): WorkspacePersistence {
  const indexTimes = new IndexTimesPersistence(store, storage.documents);
  // The slot must get the same instance that is returned below, or the work scheduled by a
  // document save would be pending on an object that the caller can't reach.
  const documentSlot = workspaceDocumentSlot(storage, indexTimes);
  return {
    indexTimes,
    documents: new DocumentPersistence(store, documentSlot, storage.textJournal),
    conversations: new ConversationPersistence(store, workspaceConversationSlot(storage)),
  };
}

function workspaceDocumentSlot(
  { root, documents }: WorkspaceStorage,
  indexTimes: IndexTimesPersistence,
): DocumentSlot<WorkspaceDocumentSelection | null> {
  return {
    textField: "document",
    saveStateField: "saveState",
    selection: (state) => state.activeDocument,
    keyOf: workspaceDocumentKey,
    isStale: isOpenDocumentStale,
    async write({ selection, content }) {
      // A null selection means that no work is open. The text then belongs to the root, and no
      // index time is scheduled.
      if (selection === null) {
        await root.saveDocument(content);
      } else {
        // Comes before the save is awaited, so the schedule stands even if the save rejects.
        indexTimes.schedule();
        await documents.save(selection, content);
      }
      return undefined;
    },
  };
}

export function workspaceConversationSlot(storage: ConversationStorage): ConversationSlot {
  return {
    saveStateField: "conversationSaveState",
    saveErrorField: "conversationSaveError",
    // The project id is read together with the conversation, and the write below takes it from its
    // argument, not from the store. A conversation thus stays tied to its own work when another is
    // opened meanwhile.
    read: ({ activeDocument, conversation, isConversationUnreadable }) => ({
      projectId: activeDocument?.projectId ?? null,
      conversation,
      isUnreadable: isConversationUnreadable,
    }),
    showing: (_state, conversation) => ({ conversation }),
    write: ({ projectId, conversation, writeOptions }) =>
      projectId === null
        ? storage.root.saveConversation(conversation, writeOptions)
        : storage.documents.saveConversation(projectId, conversation, writeOptions),
    // Without a work, all sessions are read from the beginning.
    readSession: async ({ activeDocument }, sessionId, part) =>
      activeDocument && storage.documents.readSession(activeDocument, sessionId, part),
  };
}
