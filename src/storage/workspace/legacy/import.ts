import { bookProjectManifestSchema } from "@/domain/books/manifest";
import type { Conversation } from "@/domain/conversation/conversation";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { workspaceIdHasPrefix } from "@/domain/core/workspace-ids";
import { PROJECT_PREFIX } from "@/domain/core/workspace-records";
import { LEGACY_PROJECT_ID } from "@/domain/templates/book-template";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import { readConversationFile } from "@/storage/conversations/reader";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectManifestPath, projectRootPath } from "@/storage/files/layout/project-paths";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";
import {
  APPEND_INTENT_FILE_NAME,
  CONVERSATION_FILE_NAME,
  DOCUMENT_FILE_NAME,
  NEXT_IMPORT_FILE_NAME,
} from "./root-files";

export const LEGACY_WORKSPACE_IMPORT_MARKER_FILE = "legacy-workspace-import-v1.completed";
const IMPORT_SOURCE = "legacy-single-workspace-v1";

/** Records that the first import has happened, even if its work was deleted since. */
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
}

/** Whether the root text or conversation has yet to become a work. */
export async function shouldImportLegacyWorkspace(
  backend: FileTreeBackend,
  marker: LegacyWorkspaceImportMarker,
): Promise<boolean> {
  if ((await marker.isCompleted()) && !(await backend.exists(NEXT_IMPORT_FILE_NAME))) return false;
  if ((await importedProjectId(backend)) !== null) {
    await marker.recordCompleted().catch(() => {}); // the next check tries again
    return false;
  }
  return (
    // A pending append will change the document.
    (await backend.exists(APPEND_INTENT_FILE_NAME)) ||
    (await hasOwnDocument(backend)) ||
    (await hasOwnConversation(backend))
  );
}

/** The work that already holds what the root files hold, if any. Fails when it cannot tell. */
export async function importedProjectId(backend: FileTreeBackend): Promise<string | null> {
  const nextId = await readNextImportId(backend);
  if (nextId === undefined) return (await hasFirstImport(backend)) ? LEGACY_PROJECT_ID : null;
  // With a damaged id, a second copy of the text does less harm than losing the only one.
  if (nextId === null) return null;
  return (await backend.exists(projectRootPath("short", nextId))) ? nextId : null;
}

/** Undefined when there is no file, and null for a damaged one. */
export async function readNextImportId(
  backend: FileTreeBackend,
): Promise<string | null | undefined> {
  if (!(await backend.exists(NEXT_IMPORT_FILE_NAME))) return undefined;
  const projectId = (await backend.read(NEXT_IMPORT_FILE_NAME)).trim();
  return workspaceIdHasPrefix(projectId, PROJECT_PREFIX.short) ? projectId : null;
}

/** A selected model is no content: the app selects one by itself as soon as there is any. */
export function hasConversationContent(conversation: Conversation): boolean {
  return allConversationMessages(conversation).length > 0;
}

async function hasFirstImport(backend: FileTreeBackend): Promise<boolean> {
  const path = projectManifestPath("short", LEGACY_PROJECT_ID);
  if (!(await backend.exists(path))) return false;
  try {
    const { id, migration } = await readValidatedJson(backend, path, bookProjectManifestSchema);
    return id === LEGACY_PROJECT_ID && migration?.source === IMPORT_SOURCE;
  } catch (failure) {
    if (failure instanceof InvalidWorkspaceJsonError) return false;
    throw failure;
  }
}

async function hasOwnDocument(backend: FileTreeBackend): Promise<boolean> {
  if (!(await backend.exists(DOCUMENT_FILE_NAME))) return false;
  return (await backend.read(DOCUMENT_FILE_NAME)) !== DEFAULT_DOCUMENT;
}

async function hasOwnConversation(backend: FileTreeBackend): Promise<boolean> {
  if (!(await backend.exists(CONVERSATION_FILE_NAME))) return false;
  try {
    const { conversation } = await readConversationFile(backend, CONVERSATION_FILE_NAME);
    return hasConversationContent(conversation);
  } catch {
    return true; // an unreadable conversation may hold messages
  }
}
