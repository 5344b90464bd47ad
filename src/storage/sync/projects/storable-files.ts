import { utf8Encode } from "@/domain/core/sha256";
import { SyncItemValidationError } from "@/domain/sync/errors";
import { workspaceParentPath } from "@/storage/files/backend/file-tree-paths";
import type { SyncFiles } from "./files";

/** A phone allows 255 bytes, and a write first adds ".tmp-" and an operation id to the name. */
const MAX_NAME_BYTES = 210;
/** Leaves room for the project's folder within the workspace's limit of 2,048. */
const MAX_PATH_BYTES = 1600;

/** Short ASCII names without white space, as nearly every path. */
const PLAIN_PATH = /^[!-~]{1,210}$/;

/**
 * Refuses files that a phone can never write, though a desktop can. Their write would be retried for
 * ever, keep the work locked, and stop every later sync.
 */
export function assertStorableFiles(files: SyncFiles, storedPaths: readonly string[] = []): void {
  const paths = Object.keys(files);
  const allPaths = [...paths, ...storedPaths];
  const folders = foldersOf(allPaths);
  const refused = new Set([
    ...paths.filter((path) => !isStorablePath(path) || !files[path]?.isWellFormed()),
    ...allPaths.filter((path) => folders.has(path)),
  ]);
  if (refused.size === 0) return;
  throw new SyncItemValidationError(
    [...refused],
    "作品包含本机无法保存的文件（文件名过长、重名或含无效字符），请在来源设备修改后重新上传。",
  );
}

function isStorablePath(path: string): boolean {
  if (PLAIN_PATH.test(path)) return true;
  // Listings give names in NFC and refuse those that end in white space.
  return (
    path.isWellFormed() &&
    path === path.normalize("NFC") &&
    utf8Encode(path).length <= MAX_PATH_BYTES &&
    path
      .split("/")
      .every((name) => name === name.trimEnd() && utf8Encode(name).length <= MAX_NAME_BYTES)
  );
}

function foldersOf(paths: readonly string[]): ReadonlySet<string> {
  const folders = new Set([""]);
  for (const path of paths) {
    let folder = workspaceParentPath(path);
    while (!folders.has(folder)) {
      folders.add(folder);
      folder = workspaceParentPath(folder);
    }
  }
  return folders;
}
