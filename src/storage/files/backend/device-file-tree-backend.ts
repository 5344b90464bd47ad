/*
 * Keeps the workspace in one folder of the device and translates between workspace paths and
 * device places. Each path is checked before the device sees it, and device failures become
 * storage errors, except where `list` treats them as an empty folder. Writes, moves and deletes
 * also go into a journal, from which `fileVersion` builds its tokens; an operation that changes
 * files without telling the journal could leave a stale token looking current.
 */
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import { isSafeWorkspaceRelativePath, workspacePathIsWithin } from "@/domain/core/workspace-paths";
import type { DeviceFiles, ListedEntry } from "@/platform/platform";
import type { FileTreeBackend, FileTreeEntry } from "./file-tree-backend";
import { assertSafeWorkspacePath, joinWorkspacePath, WORKSPACE_ROOT } from "./file-tree-paths";

/** In the device's documents folder. */
export const WORKSPACE_ROOT_DIRECTORY = "quillmere-v1";

const READING_FAILED = "无法读取本地工作区文件。";
const WRITING_FAILED = "无法写入本地工作区文件。请检查存储空间。";
const MOVING_FAILED = "无法移动本地工作区文件。";

export class DeviceFileTreeBackend implements FileTreeBackend {
  private readonly files: DeviceFiles;
  private readonly journal = new FileVersionJournal();

  constructor(files: DeviceFiles) {
    this.files = files;
  }

  async ensureDirectory(folder: string): Promise<void> {
    const place = folderOnDevice(folder);
    await orStorageError("无法创建本地工作区文件夹。", this.files.createFolder(place));
  }

  async list(folder: string): Promise<readonly FileTreeEntry[]> {
    // Only a failure of the device gives an empty list. An unsafe folder path throws before the
    // call and still rejects.
    const children = await this.files.list(folderOnDevice(folder)).catch(() => []);
    return children.map((child) => entryIn(folder, child)).filter(isSafe);
  }

  async listStrict(folder: string): Promise<readonly FileTreeEntry[]> {
    const children = await this.allChildrenOf(folderOnDevice(folder));
    const entries = children.map((child) => entryIn(folder, child));
    // One unsafe name fails the whole listing, because leaving it out would make it look missing
    // to the caller.
    if (!entries.every(isSafe)) {
      throw new QuillmereError("storage", "作品目录中有无法安全读取的路径。");
    }
    return entries;
  }

  async exists(path: string): Promise<boolean> {
    return (await orStorageError(READING_FAILED, this.files.entry(folderOnDevice(path)))) !== null;
  }

  async read(file: string): Promise<string> {
    return orStorageError(READING_FAILED, this.files.readText(onDevice(file)));
  }

  async write(file: string, text: string): Promise<void> {
    // The path is checked here, before the journal is involved, so a refused path gets no new
    // number.
    const writing = this.files.writeText(onDevice(file), text);
    // A write that failed may have changed the file as well.
    await orStorageError(WRITING_FAILED, writing).finally(() => this.journal.changed(file));
  }

  async flush(paths: readonly string[]): Promise<void> {
    const places = paths.map((path) => onDevice(path));
    await orStorageError(WRITING_FAILED, this.files.flush(places));
  }

  async move(from: string, to: string, overwrite = false): Promise<void> {
    const [source, target] = [onDevice(from), onDevice(to)];
    try {
      if (!overwrite && (await this.files.entry(target)) !== null) {
        // This refusal also runs through the catch and finally below, so both paths get new
        // numbers although nothing moved. That is harmless: a needless number only makes a file
        // look changed.
        throw new QuillmereError("storage", MOVING_FAILED);
      }
      await this.moveOver(source, target);
      this.journal.gone(from);
    } catch (failure) {
      // After a failure it is unclear what is left at the source, so it counts as changed.
      this.journal.changed(from);
      throw wrapStorageError(failure, MOVING_FAILED);
    } finally {
      // Also after a failure, since the target may have been deleted by then. For a folder, this
      // one number covers the files in it.
      this.journal.changed(to);
    }
  }

  async delete(path: string): Promise<void> {
    const place = onDevice(path);
    try {
      await this.files.delete(place);
      this.journal.gone(path);
    } catch (failure) {
      this.journal.changed(path);
      throw wrapStorageError(failure, "无法删除本地工作区文件。");
    }
  }

  async fileVersion(file: string): Promise<string | null> {
    // Taken before the device is asked: if a change is recorded meanwhile, the token carries the
    // older number and the next one differs from it.
    const version = this.journal.versionOf(file);
    const entry = await orStorageError(READING_FAILED, this.files.entry(onDevice(file)));
    if (entry?.kind !== "file") return null;
    // Change 7 of a file with size 120 and no known time gives "7:120:-". Size and time can reveal
    // changes made outside this process, which the journal does not see.
    return `${version}:${entry.size ?? "-"}:${entry.modifiedAt ?? "-"}`;
  }

  private async allChildrenOf(place: string): Promise<readonly ListedEntry[]> {
    try {
      return await this.files.list(place);
    } catch (cause) {
      // Nothing there, or a file, is a true empty result. Otherwise the failure must reach the
      // caller, who might delete what seems to be missing.
      if (await this.isKnownToBeNoFolder(place)) return [];
      throw new QuillmereError("storage", "无法完整读取作品目录，已停止同步。", { cause });
    }
  }

  private async isKnownToBeNoFolder(place: string): Promise<boolean> {
    return this.files.entry(place).then(
      (found) => found?.kind !== "folder",
      () => false,
    );
  }

  /**
   * The device replaces a file by a file atomically; anything else at the target is deleted first.
   */
  private async moveOver(source: string, target: string): Promise<void> {
    try {
      await this.files.move(source, target);
    } catch (failure) {
      // The plain move comes first, so deleting is a last resort. If it would not help, the first
      // failure is the one reported.
      if (!(await this.mustDeleteTarget(source, target))) throw failure;
      await this.files.delete(target);
      await this.files.move(source, target);
    }
  }

  private async mustDeleteTarget(source: string, target: string): Promise<boolean> {
    // With `a/deep` moved over `a`, deleting the target would take the source along.
    const nested = workspacePathIsWithin(source, target) || workspacePathIsWithin(target, source);
    if (nested) return false;
    const moved = await this.files.entry(source);
    const replaced = await this.files.entry(target);
    // Without a source, deleting the target would lose it for nothing; without a target, there is
    // nothing to clear away.
    if (moved === null || replaced === null) return false;
    // For two files the answer is no: the old file must survive a move that failed.
    return moved.kind === "folder" || replaced.kind === "folder";
  }
}

/**
 * Numbers this process's changes, since the device's modification times can be too coarse or
 * missing.
 */
export class FileVersionJournal {
  /**
   * Shared by all paths and only ever raised, so no number is given out twice. It starts again
   * with each journal.
   */
  private latest = 0;
  private readonly versions = new Map<string, number>();

  changed(path: string): void {
    this.latest += 1;
    this.versions.set(path, this.latest);
  }

  /** A later write to this path gets a new number, so the old one can be dropped. */
  gone(path: string): void {
    this.versions.delete(path);
  }

  /** The last change of a file, or of a folder around it. */
  versionOf(file: string): number {
    let version = this.versions.get(file) ?? 0;
    // For `a/b/c.md` this looks at `a/b`, then `a`. If the file has 3 and `a` has 5, the result is
    // 5, as the folder changed later.
    for (let end = file.lastIndexOf("/"); end > 0; end = file.lastIndexOf("/", end - 1)) {
      version = Math.max(version, this.versions.get(file.slice(0, end)) ?? 0);
    }
    return version;
  }
}

/**
 * The root must be allowed explicitly, so reads, writes, moves and deletes cannot be aimed at it.
 * `book/a.md` becomes `quillmere-v1/book/a.md`.
 */
function onDevice(path: string, rootAllowed = false): string {
  const safe = assertSafeWorkspacePath(path, rootAllowed);
  return safe === WORKSPACE_ROOT ? WORKSPACE_ROOT_DIRECTORY : `${WORKSPACE_ROOT_DIRECTORY}/${safe}`;
}

function folderOnDevice(path: string): string {
  return onDevice(path, true);
}

function entryIn(folder: string, child: ListedEntry): FileTreeEntry {
  // A device may spell an accented letter as one character or two; with one form, the same name
  // gives the same path.
  const name = child.name.normalize("NFC");
  const kind = child.kind === "folder" ? "directory" : "file";
  return { name, path: joinWorkspacePath(folder, name), kind };
}

function isSafe(entry: FileTreeEntry): boolean {
  return isSafeWorkspaceRelativePath(entry.path);
}

/**
 * Takes a promise that is already made, so an unsafe path, which throws while the arguments are
 * built, keeps its own error.
 */
function orStorageError<T>(message: string, step: Promise<T>): Promise<T> {
  return step.catch((failure) => {
    throw wrapStorageError(failure, message);
  });
}
