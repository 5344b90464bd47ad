import { bookProjectManifestSchema } from "@/domain/books/manifest";
import { conversationSessions } from "@/domain/conversation/sessions";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import { readConversationFile } from "@/storage/conversations/reader";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { PROJECT_MANIFEST_FILE, projectFilePath } from "@/storage/files/layout/project-paths";
import { readValidatedJson } from "@/storage/files/validated-json";
import { APPEND_INTENT_FILE_NAME, CONVERSATION_FILE_NAME, DOCUMENT_FILE_NAME } from "./root-files";

export const LEGACY_WORKSPACE_IMPORT_MARKER_FILE = "legacy-workspace-import-v1.completed";
const IMPORT_SOURCE = "legacy-single-workspace-v1";
const IMPORTED_PROJECT_ID = "book_legacy";

/** Remembers that the document of the first versions has become a work, even a deleted one. */
export class LegacyWorkspaceImportMarker {
  private readonly backend: FileTreeBackend;

  constructor(backend: FileTreeBackend) {
    this.backend = backend;
  }

  isCompleted(): Promise<boolean> {
    return this.backend.exists(LEGACY_WORKSPACE_IMPORT_MARKER_FILE);
  }

  async recordCompleted(): Promise<void> {
    if (await this.isCompleted()) return;
    const createOperationId = () => "import"; // always the same text, so one temporary will do
    const writer = new AtomicFileWriter({ backend: this.backend, createOperationId });
    await writer.write(LEGACY_WORKSPACE_IMPORT_MARKER_FILE, `${IMPORT_SOURCE}\n`);
  }

  /** For when the author writes there again: nothing of it would be seen beside the next work. */
  async forget(): Promise<void> {
    if (await this.isCompleted()) await this.backend.delete(LEGACY_WORKSPACE_IMPORT_MARKER_FILE);
  }
}

/** Whether the document or conversation of the first versions has yet to become a work. */
export async function shouldImportLegacyWorkspace(
  backend: FileTreeBackend,
  marker: LegacyWorkspaceImportMarker,
): Promise<boolean> {
  if (await marker.isCompleted()) return false;
  if (await isImported(backend)) {
    await marker.recordCompleted().catch(() => {}); // the app ended between the two
    return false;
  }
  return (
    // What is still to be appended will change the document.
    (await backend.exists(APPEND_INTENT_FILE_NAME)) ||
    (await hasOwnDocument(backend)) ||
    (await hasOwnConversation(backend))
  );
}

async function isImported(backend: FileTreeBackend): Promise<boolean> {
  const path = projectFilePath("short", IMPORTED_PROJECT_ID, PROJECT_MANIFEST_FILE);
  if (!(await backend.exists(path))) return false;
  const manifest = await readValidatedJson(backend, path, bookProjectManifestSchema).catch(
    () => null,
  );
  return manifest?.id === IMPORTED_PROJECT_ID && manifest.migration?.source === IMPORT_SOURCE;
}

async function hasOwnDocument(backend: FileTreeBackend): Promise<boolean> {
  if (!(await backend.exists(DOCUMENT_FILE_NAME))) return false;
  return (await backend.read(DOCUMENT_FILE_NAME)) !== DEFAULT_DOCUMENT;
}

async function hasOwnConversation(backend: FileTreeBackend): Promise<boolean> {
  if (!(await backend.exists(CONVERSATION_FILE_NAME))) return false;
  try {
    const { conversation } = await readConversationFile(backend, CONVERSATION_FILE_NAME);
    return conversationSessions(conversation, true).some(
      ({ messages, selectedModelId }) => messages.length > 0 || selectedModelId !== "",
    );
  } catch {
    return true; // whatever can't be read was something
  }
}
