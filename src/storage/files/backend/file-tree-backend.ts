import { assertSafeWorkspacePath, joinWorkspacePath } from "./file-tree-paths";

/**
 * The files of the workspace, by paths below its root; "" is the root itself. Writing or moving to
 * a path creates its parent folders.
 */
export interface FileTreeBackend {
  ensureDirectory(folder: string): Promise<void>;
  /** What can be read of a folder's direct children; nothing for a folder that is not there. */
  list(folder: string): Promise<readonly FileTreeEntry[]>;
  /** All children, or a failure: for callers that delete or rebuild based on what is missing. */
  listStrict(folder: string): Promise<readonly FileTreeEntry[]>;
  /**
   * Fails when the device fails: a wrong "missing" would let callers write defaults over a text.
   */
  exists(path: string): Promise<boolean>;
  read(file: string): Promise<string>;
  /** A crash can leave half a text behind: what must not be lost goes through `AtomicFileWriter`. */
  write(file: string, text: string): Promise<void>;
  /** A power cut can undo or empty what was not flushed. A folder counts with all that is in it. */
  flush(paths: readonly string[]): Promise<void>;
  move(from: string, to: string, overwrite?: boolean): Promise<void>;
  /** Removes a file, or a folder with all that is in it; nothing at the path is no error. */
  delete(path: string): Promise<void>;
  /** A token that changes with every change of the file; null when there is none. */
  fileVersion(file: string): Promise<string | null>;
}

export interface FileTreeEntry {
  readonly name: string;
  readonly path: string;
  readonly kind: "file" | "directory";
}

/** Checks that an entry lies in the folder that was listed. */
export function assertFileTreeEntry(entry: FileTreeEntry, folder: string): FileTreeEntry {
  const path = assertSafeWorkspacePath(entry.path);
  if (path !== joinWorkspacePath(folder, entry.name)) {
    throw new Error(`File tree backend returned an out-of-directory entry: ${path}`);
  }
  return entry;
}
