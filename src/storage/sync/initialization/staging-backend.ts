/*
 * Wraps a backend so that each path is checked and put below the staging tree before the real
 * backend gets it. Code written for a whole workspace can thus build or read the staged one
 * without knowing where it lies.
 */
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import {
  assertSafeWorkspacePath,
  joinWorkspacePath,
  WORKSPACE_ROOT,
} from "@/storage/files/backend/file-tree-paths";
import { STAGING_TREE } from "./targets";

/** The staging tree as a workspace of its own. */
export function initializationStagingBackend(backend: FileTreeBackend): FileTreeBackend {
  const staged = (path: string) =>
    path === WORKSPACE_ROOT
      ? STAGING_TREE
      : joinWorkspacePath(STAGING_TREE, assertSafeWorkspacePath(path));
  // Entries get back the path the caller knows, without the staging prefix; otherwise passing one
  // on to read would add the prefix twice.
  const list = async (folder: string) =>
    (await backend.listStrict(staged(folder))).map((entry) => ({
      ...assertFileTreeEntry(entry, staged(folder)),
      path: joinWorkspacePath(folder, entry.name),
    }));
  return {
    list,
    listStrict: list,
    ensureDirectory: (folder) => backend.ensureDirectory(staged(folder)),
    exists: (path) => backend.exists(staged(path)),
    read: (file) => backend.read(staged(file)),
    write: (file, text) => backend.write(staged(file), text),
    flush: (paths) => backend.flush(paths.map(staged)),
    move: (from, to, overwrite) => backend.move(staged(from), staged(to), overwrite),
    delete: (path) => backend.delete(staged(path)),
    fileVersion: (file) => backend.fileVersion(staged(file)),
  };
}
