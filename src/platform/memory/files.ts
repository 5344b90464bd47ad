/*
 * Keeps a device's files in memory as nested maps, where a string is a file's text and a map is a
 * folder. The disk holds this tree and outlives the `MemoryFiles` working on it, which reaches the
 * tree through `root` and so throws until its `claim` has succeeded. Paths are walked name by name
 * from there: lookups treat a missing step as absent, while writes and moves create the folders
 * they need.
 */
import { pathParts } from "@/platform/path-parts";
import type { DeviceFiles, FileEntry, FolderEntry, ListedEntry } from "@/platform/platform";

type Folder = Map<string, Folder | string>;

/** What outlives the app in a test: another app can start on it, as after a crash. */
export class MemoryDisk {
  /** How many UTF-16 units all texts together may have. */
  readonly capacity: number;
  readonly root: Folder;
  readonly secrets: Map<string, string>;
  readonly notes: Map<string, string>;
  /** The one running app that may use the disk. */
  owner: MemoryFiles | null = null;

  constructor(
    capacity = Number.POSITIVE_INFINITY,
    root: Folder = new Map(),
    secrets: ReadonlyMap<string, string> = new Map(),
    notes: ReadonlyMap<string, string> = new Map(),
  ) {
    this.capacity = capacity;
    // The tree is taken as it is, while the maps below are copied, so `afterPowerCut` has to copy
    // the tree itself.
    this.root = root;
    this.secrets = new Map(secrets);
    this.notes = new Map(notes);
  }

  /** The disk as it is at this instant; what a dying app still writes no longer reaches it. */
  afterPowerCut(): MemoryDisk {
    return new MemoryDisk(this.capacity, copyOf(this.root), this.secrets, this.notes);
  }
}

export class MemoryFiles implements DeviceFiles {
  private readonly disk: MemoryDisk;

  constructor(disk: MemoryDisk) {
    this.disk = disk;
  }

  /**
   * The first to claim stays the owner: it may claim again and get true, while others get false.
   */
  claim(): boolean {
    this.disk.owner ??= this;
    return this.disk.owner === this;
  }

  async entry(path: string): Promise<FileEntry | FolderEntry | null> {
    const found = this.find(path);
    if (found === undefined) return null;
    if (typeof found !== "string") return { kind: "folder" };
    // Counted in UTF-16 units, as the capacity is, not in bytes.
    return { kind: "file", size: found.length, modifiedAt: null };
  }

  async list(folder: string): Promise<readonly ListedEntry[]> {
    const found = this.find(folder);
    if (found === undefined || typeof found === "string") throw new Error(`No folder: ${folder}`);
    return Array.from(found, ([name, child]) => ({
      name,
      kind: typeof child === "string" ? "file" : "folder",
    }));
  }

  async readText(file: string): Promise<string> {
    const found = this.find(file);
    if (typeof found !== "string") throw new Error(`No file: ${file}`);
    return found;
  }

  async writeText(file: string, text: string): Promise<void> {
    // A real device takes its time, and other work goes on meanwhile.
    await Promise.resolve();
    // Nothing awaits from here on, so the checks and the write see the same tree.
    const { folder, name } = pathParts(file);
    const before = this.find(file);
    if (before !== undefined && typeof before !== "string") throw new Error(`A folder: ${file}`);
    if (this.disk.capacity < Number.POSITIVE_INFINITY) {
      // A replaced text gives back its room: with 10 units in use and a capacity of 12, a text of
      // 4 may grow to 6 but not to 7.
      const grown = unitsIn(this.root) - (before?.length ?? 0) + text.length;
      if (grown > this.disk.capacity) throw new Error("No space left on the device.");
    }
    this.makeFolder(folder).set(name, text);
  }

  async flush(): Promise<void> {}

  async createFolder(folder: string): Promise<void> {
    this.makeFolder(folder);
  }

  async move(from: string, to: string): Promise<void> {
    const source = pathParts(from);
    const moved = this.find(from);
    if (moved === undefined) throw new Error(`Nothing to move: ${from}`);
    if (from === to) return;
    // Otherwise moving `a` to `a/b` would put the folder inside itself and then cut it off from
    // the tree. The slash still lets `a` move to `ab`.
    if (to.startsWith(`${from}/`)) throw new Error(`A folder cannot move into itself: ${from}`);
    const replaced = this.find(to);
    // Only a file may replace a file.
    if (replaced !== undefined && (typeof moved !== "string" || typeof replaced !== "string")) {
      throw new Error(`In the way: ${to}`);
    }
    const target = pathParts(to);
    // The target is set first: if a file blocks its folder, this throws while the source is still
    // in place.
    this.makeFolder(target.folder).set(target.name, moved);
    this.makeFolder(source.folder).delete(source.name);
  }

  async delete(path: string): Promise<void> {
    this.remove(path);
  }

  private get root(): Folder {
    if (this.disk.owner !== this) throw new Error("The workspace has not been claimed.");
    return this.disk.root;
  }

  private find(path: string): Folder | string | undefined {
    let found: Folder | string | undefined = this.root;
    for (const name of namesIn(path)) {
      if (found === undefined || typeof found === "string") return undefined;
      found = found.get(name);
    }
    return found;
  }

  /**
   * A file in the way can only turn up among folders that already existed, so a failure leaves no
   * new folders behind.
   */
  private makeFolder(path: string): Folder {
    let folder = this.root;
    for (const name of namesIn(path)) {
      const child: Folder | string = folder.get(name) ?? new Map();
      if (typeof child === "string") throw new Error(`A file is in the way of the folder ${path}`);
      folder.set(name, child);
      folder = child;
    }
    return folder;
  }

  private remove(path: string): void {
    const { folder, name } = pathParts(path);
    const parent = this.find(folder);
    if (parent !== undefined && typeof parent !== "string") parent.delete(name);
  }
}

/**
 * Splitting an empty path would give one empty name, so the root needs its own case.
 */
function namesIn(path: string): readonly string[] {
  return path === "" ? [] : path.split("/");
}

function unitsIn(folder: Folder): number {
  let units = 0;
  for (const child of folder.values())
    units += typeof child === "string" ? child.length : unitsIn(child);
  return units;
}

function copyOf(folder: Folder): Folder {
  return new Map(
    Array.from(folder, ([name, child]) => [
      name,
      typeof child === "string" ? child : copyOf(child),
    ]),
  );
}
