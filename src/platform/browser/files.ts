/*
 * Keeps a tree of files and folders in one IndexedDB object store. Every path becomes a key of
 * parent folder, kind and name; a folder's value is null, and a file's is its text or, for a long
 * text, what LongTexts returned for it. Each public operation that touches the store runs in a
 * single read or change of the database, so its checks and writes belong together. The helpers
 * below take the store of that transaction and must not wait for anything but its requests, since
 * IndexedDB ends a transaction that has none pending.
 */
import { pathParts } from "@/platform/path-parts";
import type { DeviceFiles, FileEntry, FolderEntry, ListedEntry } from "@/platform/platform";
import { type FileContent, LONG_TEXT_LENGTH, LongTexts } from "./long-texts";
import { resultOf, type WorkspaceDatabase } from "./workspace-database";

/**
 * An entry's key. A folder's children are adjacent, subfolders first, so one key range lists the
 * folder without reading a text.
 */
type EntryKey = [folder: string, kind: typeof FOLDER | typeof FILE, name: string];

/**
 * The numbers are part of the stored keys and set the order: 0 puts the folders before the files.
 */
const FOLDER = 0;
const FILE = 1;

export class BrowserFiles implements DeviceFiles {
  private readonly database: WorkspaceDatabase;
  private readonly longTexts = new LongTexts();

  constructor(database: WorkspaceDatabase) {
    this.database = database;
  }

  entry(path: string): Promise<FileEntry | FolderEntry | null> {
    return this.database.read("files", async (store) => {
      if (await hasFolder(store, path)) return { kind: "folder" };
      const isFile = await has(store, fileKey(path));
      return isFile ? { kind: "file", size: null, modifiedAt: null } : null;
    });
  }

  list(folder: string): Promise<readonly ListedEntry[]> {
    return this.database.read("files", async (store) => {
      const keys = await resultOf(store.getAllKeys(childrenOf(folder)));
      // Folders are looked up only when nothing was found. An empty folder gives an empty list, a
      // missing one an error.
      if (keys.length === 0 && !(await hasFolder(store, folder))) {
        throw new Error(`No folder: ${folder}`);
      }
      return (keys as EntryKey[]).map(([, kind, name]) => ({
        name,
        kind: kind === FILE ? "file" : "folder",
      }));
    });
  }

  readText(file: string): Promise<string> {
    return this.database.read("files", async (store) => {
      const content = await contentOf(store, file);
      // Compares with undefined because an empty file holds "", which is a valid content.
      if (content === undefined) throw new Error(`No file: ${file}`);
      return typeof content === "string" ? content : this.longTexts.read(store, content);
    });
  }

  writeText(file: string, text: string): Promise<void> {
    return this.database.change("files", async (store) => {
      const isLong = text.length >= LONG_TEXT_LENGTH;
      const content = isLong ? await this.longTexts.put(store, text) : text;
      // Issued together to wait only once; a failed check rolls the write back.
      await Promise.all([
        makeFolder(store, pathParts(file).folder),
        refuseFolder(store, file),
        resultOf(store.put(content, fileKey(file))),
      ]);
      // Comes after the entry is stored, when the new long text is already referred to.
      if (isLong) await this.longTexts.dropUnused(store);
    });
  }

  /** Each write is a strict transaction, which is on the disk when it ends. */
  async flush(): Promise<void> {}

  createFolder(folder: string): Promise<void> {
    return this.database.change("files", (store) => makeFolder(store, folder));
  }

  move(from: string, to: string): Promise<void> {
    return this.database.change("files", async (store) => {
      const content = await contentOf(store, from);
      const isFile = content !== undefined;
      // Tested before the paths are compared, so moving a missing entry onto itself fails as well.
      if (!isFile && !(await has(store, folderKey(from))))
        throw new Error(`Nothing to move: ${from}`);
      if (from === to) return;
      // Moving "a" to "a/b" would copy the entries below "a" and then delete them with it. The
      // slash lets "a" still move to "ab".
      if (to.startsWith(`${from}/`)) throw new Error(`A folder cannot move into itself: ${from}`);
      await refuseFolder(store, to);
      // Only a folder is stopped by a file at the target; a moved file replaces it.
      if (!isFile && (await has(store, fileKey(to)))) throw new Error(`In the way: ${to}`);
      await makeFolder(store, pathParts(to).folder);
      if (isFile) {
        // Not awaited: requests of a transaction run in the order they were made, so the put below
        // ends after it.
        store.delete(fileKey(from));
        await resultOf(store.put(content, fileKey(to)));
      } else {
        await moveFolder(store, from, to);
      }
    });
  }

  delete(path: string): Promise<void> {
    return this.database.change("files", async (store) => {
      // Does not ask which kind the path is. The deletions that do not apply find nothing, and a
      // missing path is no error.
      store.delete(fileKey(path));
      await deleteFolder(store, path);
      await this.longTexts.dropUnused(store);
    });
  }
}

function contentOf(store: IDBObjectStore, file: string): Promise<FileContent | undefined> {
  return resultOf(store.get(fileKey(file)));
}

async function makeFolder(store: IDBObjectStore, path: string): Promise<void> {
  if (await hasFolder(store, path)) return;
  if (await has(store, fileKey(path))) throw new Error(`A file is in the way of a folder: ${path}`);
  // Parents come first. For "a/b/c" with only "a" present, the calls go up to "a", then store
  // "a/b" and last "a/b/c".
  await makeFolder(store, pathParts(path).folder);
  await resultOf(store.put(null, folderKey(path)));
}

async function refuseFolder(store: IDBObjectStore, path: string): Promise<void> {
  if (await has(store, folderKey(path))) throw new Error(`A folder is in the way: ${path}`);
}

async function moveFolder(store: IDBObjectStore, from: string, to: string): Promise<void> {
  store.put(null, folderKey(to));
  // The direct children and the deeper entries lie in two separate key ranges.
  for (const range of [childrenOf(from), deeperThan(from)]) {
    const keys = (await resultOf(store.getAllKeys(range))) as EntryKey[];
    // In batches, so that a large work is never in memory at once.
    for (let start = 0; start < keys.length; start += 50) {
      const batch = keys.slice(start, start + 50);
      const contents = await Promise.all(batch.map((key) => resultOf<unknown>(store.get(key))));
      for (const [at, [folder, kind, name]] of batch.entries()) {
        // Only the front of the folder changes. Moving "a" to "x/y" turns the folder "a" into
        // "x/y" and "a/b" into "x/y/b"; kind and name stay.
        store.put(contents[at], [to + folder.slice(from.length), kind, name]);
      }
    }
  }
  await deleteFolder(store, from);
}

async function deleteFolder(store: IDBObjectStore, path: string): Promise<void> {
  store.delete(childrenOf(path));
  store.delete(deeperThan(path));
  await resultOf(store.delete(folderKey(path)));
}

/** By a cursor, since `getKey` reads the text as well. */
async function has(store: IDBObjectStore, key: EntryKey): Promise<boolean> {
  return (await resultOf(store.openKeyCursor(key))) !== null;
}

async function hasFolder(store: IDBObjectStore, path: string): Promise<boolean> {
  // The root has no entry of its own and counts as present, which also ends the recursion of
  // makeFolder.
  return path === "" || has(store, folderKey(path));
}

function fileKey(path: string): EntryKey {
  const { folder, name } = pathParts(path);
  return [folder, FILE, name];
}

function folderKey(path: string): EntryKey {
  const { folder, name } = pathParts(path);
  return [folder, FOLDER, name];
}

function childrenOf(folder: string): IDBKeyRange {
  // The lower bound [folder] sorts before every longer key that begins with it, so folders and
  // files are both inside the range.
  return IDBKeyRange.bound([folder], [folder, []]); // a list sorts after every number
}

/** Entries whose own folder lies below the given one. */
function deeperThan(folder: string): IDBKeyRange {
  // For "a" this covers the folders "a/b" and "a/b/c", but not "a" itself or a neighbour such as
  // "ab".
  return IDBKeyRange.bound([`${folder}/`], [`${folder}0`], false, true); // "0" follows "/"
}
