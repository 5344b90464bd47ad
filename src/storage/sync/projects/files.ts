import { safeSyncFile } from "@/domain/sync/item-checks";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { mapWithPauses } from "@/storage/files/map-concurrently";

/** Texts by their paths in a project's folder. */
export type SyncFiles = Readonly<Record<string, string>>;

interface KnownFolder {
  readonly files: SyncFiles;
  readonly versions: ReadonlyMap<string, string | null>;
}

const LOCAL_FOLDERS = new Set(["transactions", "agent", "mobile-legacy", "conversation-data"]);

/**
 * Reads the files that projects contribute to sync. A text is cached while its file's version is
 * unchanged: every status lists all projects, and a long novel has some 20,000 files.
 */
export class SyncFileReader {
  private readonly folders = new Map<string, KnownFolder>();

  constructor(private readonly backend: FileTreeBackend) {}

  /** Gives the same record while nothing has changed. */
  async readMobileSyncFiles(root: string): Promise<SyncFiles> {
    const known = this.folders.get(root);
    const paths = await this.listPaths(root);
    const read = await mapWithPauses(paths, async (path) => {
      const file = joinWorkspacePath(root, path);
      // The version is read before the text, so a change in between invalidates the entry.
      const version = await this.backend.fileVersion(file);
      const isKnown = version !== null && known?.versions.get(path) === version;
      const held = isKnown ? known.files[path] : undefined;
      return { path, version, text: held ?? (await this.backend.read(file)) };
    });
    const isUnchanged =
      known?.versions.size === read.length &&
      read.every(({ path, text }) => known.files[path] === text);
    const files = isUnchanged
      ? known.files
      : Object.fromEntries(read.map(({ path, text }) => [path, text]));
    const versions = new Map(read.map(({ path, version }) => [path, version]));
    this.folders.set(root, { files, versions });
    return files;
  }

  /** Caches texts that were just written, so they are held only once. The caller has the project's lock. */
  async store(root: string, written: SyncFiles): Promise<void> {
    const texts = Object.entries(written).filter(([path]) => safeSyncFile(path));
    const versions = await mapWithPauses(
      texts,
      async ([path]) =>
        [path, await this.backend.fileVersion(joinWorkspacePath(root, path))] as const,
    );
    const known = this.folders.get(root);
    this.folders.set(root, {
      files: { ...known?.files, ...Object.fromEntries(texts) },
      versions: new Map([...(known?.versions ?? []), ...versions]),
    });
  }

  /** Frees the texts of projects that are gone. */
  retain(roots: ReadonlySet<string>): void {
    for (const root of this.folders.keys()) if (!roots.has(root)) this.folders.delete(root);
  }

  /** Level by level, so that thousands of chapter folders are listed several at a time. */
  private async listPaths(root: string): Promise<readonly string[]> {
    const paths: string[] = [];
    let level: readonly string[] = [root];
    while (level.length > 0) {
      const listings = await mapWithPauses(level, async (folder) =>
        (await this.backend.listStrict(folder)).map((entry) => assertFileTreeEntry(entry, folder)),
      );
      const folders: string[] = [];
      for (const { name, path, kind } of listings.flat()) {
        if (name.startsWith(".") || LOCAL_FOLDERS.has(name)) continue;
        if (kind === "directory") folders.push(path);
        else paths.push(path.slice(root.length + 1));
      }
      level = folders;
    }
    return paths.filter((path) => safeSyncFile(path));
  }
}
