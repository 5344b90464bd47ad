/*
 * Clears what interrupted writes of the root conversation left behind, first beside its named
 * files in the workspace root, then among the blobs in its data folder.
 */
import {
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MAINTENANCE_FILE,
  CONVERSATION_MIGRATION_FILE,
} from "@/storage/conversations/layout";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import { WORKSPACE_ROOT } from "@/storage/files/backend/file-tree-paths";
import { CONVERSATION_FILE_NAME } from "./root-files";

const CONVERSATION_FILES = [
  CONVERSATION_FILE_NAME,
  CONVERSATION_MIGRATION_FILE,
  CONVERSATION_MAINTENANCE_FILE,
];

/** Deletes the temporaries that interrupted writes of the root conversation left. */
export async function cleanupRootConversationTemporaries(backend: FileTreeBackend): Promise<void> {
  // Temporaries of other root files, such as document.md.tmp-1, don't match and stay.
  await deleteFiles(backend, WORKSPACE_ROOT, (name) =>
    CONVERSATION_FILES.some((file) => name.startsWith(`${file}.tmp-`)),
  );
  // A blob's name starts with 64 hex digits, so x.json.tmp-1 is left alone.
  await deleteFiles(backend, CONVERSATION_DATA_DIRECTORY, (name) =>
    /^[a-f0-9]{64}\.json\.tmp-/.test(name),
  );
}

async function deleteFiles(
  backend: FileTreeBackend,
  folder: string,
  isLeftover: (name: string) => boolean,
): Promise<void> {
  for (const listed of await backend.listStrict(folder)) {
    const { name, path, kind } = assertFileTreeEntry(listed, folder);
    // A folder is kept even if its name matches.
    if (kind === "file" && isLeftover(name)) await backend.delete(path);
  }
}
