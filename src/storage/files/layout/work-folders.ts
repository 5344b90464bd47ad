import type { FileTreeBackend, FileTreeEntry } from "@/storage/files/backend/file-tree-backend";

/**
 * The folders of the works in `parent`, without those being created or removed. Fails when the
 * listing fails: an empty result would drop every work from the registry.
 */
export async function listWorkFolders(
  backend: FileTreeBackend,
  parent: string,
): Promise<readonly FileTreeEntry[]> {
  // The lenient listing comes first, or one stray file with an unsafe name would hide every work.
  const listed = await backend.list(parent);
  const entries = listed.length > 0 ? listed : await backend.listStrict(parent);
  return entries.filter(({ name, kind }) => kind === "directory" && !isUnfinishedWorkFolder(name));
}

export function isUnfinishedWorkFolder(name: string): boolean {
  return /\.(?:creating|deleting)-/.test(name);
}
