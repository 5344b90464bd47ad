import { QuillmereError } from "@/domain/core/app-error";
import { workspaceBaseName, workspaceParentPath } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_PROJECTS_DIRECTORY,
  LONG_PROJECTS_DIRECTORY,
} from "@/storage/files/layout/project-paths";

/**
 * The one work or library that a sync has left half written. It takes no edits, since the replay of
 * the sync's intent would overwrite them. Every recovery sets or clears it.
 */
export class SyncWriteBlock {
  private root: string | null = null;
  private isRootUnknown = false;

  set(root: string | null): void {
    this.root = root;
    this.isRootUnknown = false;
  }

  /** For an intent that could not be read. Unless its project is known already, it may be any. */
  setUnknown(): void {
    this.isRootUnknown = this.root === null;
  }

  blocks(root: string): boolean {
    return this.isRootUnknown || this.root === root;
  }

  /** Null for a library or group. */
  get blockedProjectId(): string | null {
    if (this.root === null) return null;
    const parent = workspaceParentPath(this.root);
    const isWork = parent === CATALOG_PROJECTS_DIRECTORY || parent === LONG_PROJECTS_DIRECTORY;
    return isWork ? workspaceBaseName(this.root) : null;
  }

  assertWritable(root: string): void {
    if (this.blocks(root)) throw refusal();
  }

  assertProjectWritable(projectId: string): void {
    if (this.isRootUnknown || this.blockedProjectId === projectId) throw refusal();
  }
}

function refusal(): QuillmereError {
  return new QuillmereError("storage", "该作品上次同步写入未完成，已暂停编辑。");
}
