import type { FileTreeBackend, FileTreeEntry } from "@/storage/files/backend/file-tree-backend";

/**
 * The folders of the works in `parent`, without those that are being made or removed.
 *
 * Fails when the device can't tell: whoever took that for "no works" would forget them all.
 */
export async function listWorkFolders(
  backend: FileTreeBackend,
  parent: string,
): Promise<readonly FileTreeEntry[]> {
  // Not strict at once, or a single stray file with an unsafe name would hide every work.
  const listed = await backend.list(parent);
  const entries = listed.length > 0 ? listed : await backend.listStrict(parent);
  return entries.filter(
    ({ name, kind }) => kind === "directory" && !/\.(?:creating|deleting)-/.test(name),
  );
}
