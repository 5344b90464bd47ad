import type { StoreAccess } from "@/application/state";
import { ConversationPersistence, type ConversationStorage } from "./conversation-persistence";
import { DocumentPersistence, type DocumentStorage } from "./document-persistence";

/** The debounced saving of the open document and its conversation. */
export interface WorkspacePersistence {
  readonly documents: DocumentPersistence;
  readonly conversations: ConversationPersistence;
}

export function createWorkspacePersistenceCoordinator(
  store: StoreAccess,
  storage: DocumentStorage & ConversationStorage,
): WorkspacePersistence {
  return {
    documents: new DocumentPersistence(store, storage),
    conversations: new ConversationPersistence(store, storage),
  };
}
