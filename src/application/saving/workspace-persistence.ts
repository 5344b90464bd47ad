import type { StoreAccess } from "@/application/state";
import { ConversationPersistence, type ConversationStorage } from "./conversation-persistence";
import { DocumentPersistence, type DocumentStorage } from "./document-persistence";
import { IndexTimesPersistence, type IndexTimesStorage } from "./index-times";

/** The debounced saving of the open document and its conversation. */
export interface WorkspacePersistence {
  readonly documents: DocumentPersistence;
  readonly conversations: ConversationPersistence;
  readonly indexTimes: IndexTimesPersistence;
}

export function createWorkspacePersistenceCoordinator(
  store: StoreAccess,
  storage: DocumentStorage & ConversationStorage & { readonly documents: IndexTimesStorage },
): WorkspacePersistence {
  const indexTimes = new IndexTimesPersistence(store, storage.documents);
  return {
    indexTimes,
    documents: new DocumentPersistence(store, storage, indexTimes),
    conversations: new ConversationPersistence(store, storage),
  };
}
