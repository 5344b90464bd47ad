import { Directory, File } from "expo-file-system";
import { documentDirectory, moveAsync, readDirectoryAsync } from "expo-file-system/legacy";
import { pathParts } from "@/platform/path-parts";
import type { DeviceFiles, FileEntry, FolderEntry, ListedEntry } from "@/platform/platform";

/** Each handle costs the phone a millisecond or more, so no call makes one that it can spare. */
export class PhoneFiles implements DeviceFiles {
  async entry(path: string): Promise<FileEntry | FolderEntry | null> {
    if (path !== "") {
      const file = new File(addressOf(path));
      if (file.exists) {
        const { size, modificationTime } = file.info();
        return { kind: "file", size: size ?? null, modifiedAt: modificationTime ?? null };
      }
    }
    return new Directory(folderAddress(path)).exists ? { kind: "folder" } : null;
  }

  async list(folder: string): Promise<readonly ListedEntry[]> {
    const entries = new Directory(folderAddress(folder)).listAsRecords();
    // A folder that is missing or unreadable comes out empty above, and fails here.
    if (entries.length === 0) await readDirectoryAsync(folderAddress(folder));
    return entries.map(({ uri, isDirectory }) => ({
      name: decodeURIComponent(pathParts(uri.replace(/\/$/, "")).name),
      kind: isDirectory ? "folder" : "file",
    }));
  }

  readText(file: string): Promise<string> {
    return new File(addressOf(file)).text();
  }

  async writeText(path: string, text: string): Promise<void> {
    const file = new File(addressOf(path));
    if (!file.exists) await this.createFolder(pathParts(path).folder);
    file.write(text);
  }

  async createFolder(folder: string): Promise<void> {
    new Directory(folderAddress(folder)).create({ intermediates: true, idempotent: true });
  }

  async move(from: string, to: string): Promise<void> {
    if (from === to) return;
    await this.createFolder(pathParts(to).folder);
    if (new Directory(folderAddress(to)).exists) throw new Error(`A folder is in the way: ${to}`);
    // `File.move` deletes the target before it renames: a crash in between would lose the text.
    // This one is a single rename of the system's.
    await moveAsync({ from: addressOf(from), to: addressOf(to) });
  }

  async delete(path: string): Promise<void> {
    const file = new File(addressOf(path));
    const found = file.exists ? file : new Directory(folderAddress(path));
    if (found.exists) found.delete();
  }
}

/** Names may hold "#", "%" or "?", which mean something in an address. */
function addressOf(path: string): string {
  const { folder, name } = pathParts(path);
  return folderAddress(folder) + encodeURIComponent(name);
}

function folderAddress(folder: string): string {
  return folder === "" ? (documentDirectory ?? "") : `${addressOf(folder)}/`;
}
