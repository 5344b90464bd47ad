import { workspaceIdHasPrefix } from "@/domain/core/workspace-ids";
import { PROJECT_PREFIX } from "@/domain/core/workspace-records";
import { CONVERSATION_DATA_DIRECTORY } from "@/storage/conversations/layout";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
  type FileTreeEntry,
} from "@/storage/files/backend/file-tree-backend";
import { WORKSPACE_ROOT } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_PROJECT_PARENTS,
  CATALOG_STAGING_DIRECTORY,
  DELETED_LIBRARY_NAME,
} from "@/storage/files/layout/catalog-paths";
import {
  CATALOG_PROJECTS_DIRECTORY,
  LONG_PROJECTS_DIRECTORY,
} from "@/storage/files/layout/project-paths";
import { withReason } from "@/storage/files/with-reason";

/** A folder that is swept later, and the key of the lock to hold for it. */
export interface DeferredFolder {
  readonly queueKey: string;
  readonly path: string;
}

/** How far below a work's folder the start itself looks. */
const IMMEDIATE_DEPTH = 2;

const ROOT_FILES = [
  "catalog-registry.json",
  "catalog-registry.json.bak",
  "long-project-registry.json",
  "workspace-session.json",
  "model-usage-v1.json",
];

const WORKS = [
  { parent: CATALOG_PROJECTS_DIRECTORY, prefixes: [PROJECT_PREFIX.short, PROJECT_PREFIX.script] },
  { parent: LONG_PROJECTS_DIRECTORY, prefixes: [PROJECT_PREFIX.long] },
];

/** What is cleaned before the workspace opens; the rest of the folders is deferred. */
export async function cleanupWorkspaceStorage(backend: FileTreeBackend): Promise<{
  readonly warnings: readonly string[];
  readonly deferred: readonly DeferredFolder[];
}> {
  const warnings: string[] = [];
  const deferred: DeferredFolder[] = [];
  let removed = 0;

  for (const { name, path, kind } of await entriesOf(WORKSPACE_ROOT)) {
    if (kind === "file" && isRootAtomicTemp(name)) await remove(path);
  }
  for (const { name, path } of await entriesOf(CATALOG_STAGING_DIRECTORY)) {
    // The recovery of libraries needs that folder to finish the deletion, and then removes it.
    if (!DELETED_LIBRARY_NAME.test(name)) await remove(path);
  }
  for (const { parent, prefixes } of WORKS) {
    for (const { name, path, kind } of await entriesOf(parent)) {
      if (kind === "file") continue;
      // Checked first: the name of a half-created work can look like a work's id.
      if (isOperationDirectory(name, prefixes)) await remove(path);
      else if (isProjectDirectory(name, prefixes)) await cleanFolder(path, name);
    }
  }
  for (const parent of Object.values(CATALOG_PROJECT_PARENTS)) await cleanFolder(parent);

  if (removed > 0) warnings.unshift(`已清理 ${removed} 个工作区临时写入或创建目录。`);
  return { warnings, deferred };

  /**
   * A library's folders are cleaned completely; a work's, which has a key, only to a limited depth.
   */
  async function cleanFolder(folder: string, queueKey?: string, depth = 0): Promise<void> {
    for (const { name, path, kind } of await entriesOf(folder)) {
      if (isCorruptBackup(name)) continue;
      if (kind === "file") {
        if (isAtomicTemp(name)) await remove(path);
      } else if (queueKey !== undefined && (depth === IMMEDIATE_DEPTH || isLarge(name))) {
        deferred.push({ queueKey, path });
      } else {
        await cleanFolder(path, queueKey, depth + 1);
      }
    }
  }

  async function entriesOf(folder: string): Promise<readonly FileTreeEntry[]> {
    return (await backend.list(folder)).filter((entry) => {
      try {
        assertFileTreeEntry(entry, folder);
        return true;
      } catch (failure) {
        warnings.push(withReason("已跳过无法校验的工作区路径", failure));
        return false;
      }
    });
  }

  async function remove(path: string): Promise<void> {
    try {
      await backend.delete(path);
      removed += 1;
    } catch (failure) {
      warnings.push(withReason(`无法清理工作区临时路径 ${path}`, failure));
    }
  }
}

/** Removes a folder's own temporary files and returns its subfolders. Failures are ignored. */
export async function sweepTempDirectory(
  backend: FileTreeBackend,
  folder: string,
): Promise<readonly string[]> {
  const subfolders: string[] = [];
  for (const { name, path, kind } of await backend.list(folder)) {
    if (isCorruptBackup(name)) continue;
    if (kind === "directory") subfolders.push(path);
    else if (isAtomicTemp(name)) await backend.delete(path).catch(() => {});
  }
  return subfolders;
}

/** A work's chats have a file for each message: after a year, more than all others together. */
function isLarge(folder: string): boolean {
  return folder === CONVERSATION_DATA_DIRECTORY;
}

function isAtomicTemp(name: string): boolean {
  return /.\.tmp-[\w-]+$/s.test(name);
}

function isRootAtomicTemp(name: string): boolean {
  return isAtomicTemp(name) && ROOT_FILES.some((file) => name.startsWith(`${file}.tmp-`));
}

/** A corrupt-file backup holds the author's text, and is never deleted. */
function isCorruptBackup(name: string): boolean {
  return name.includes(".corrupt-");
}

function isOperationDirectory(name: string, prefixes: readonly string[]): boolean {
  const [, projectId] = /^(.+)\.(?:creating|deleting)-[\w-]+$/.exec(name) ?? [];
  return projectId !== undefined && isProjectDirectory(projectId, prefixes);
}

function isProjectDirectory(name: string, prefixes: readonly string[]): boolean {
  return prefixes.some((prefix) => workspaceIdHasPrefix(name, prefix));
}
