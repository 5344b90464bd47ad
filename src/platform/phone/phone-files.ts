import { Directory, File, Paths } from "expo-file-system";
import { moveAsync } from "expo-file-system/legacy";
import { pathParts } from "@/platform/path-parts";
import type { DeviceFiles, FileEntry, FolderEntry, ListedEntry } from "@/platform/platform";

export class PhoneFiles implements DeviceFiles {
  async entry(path: string): Promise<FileEntry | FolderEntry | null> {
    if (new Directory(addressOf(path)).exists) return { kind: "folder" };
    const file = new File(addressOf(path));
    if (!file.exists) return null;
    const { size, modificationTime } = file.info();
    return { kind: "file", size: size ?? null, modifiedAt: modificationTime ?? null };
  }

  async list(folder: string): Promise<readonly ListedEntry[]> {
    return new Directory(addressOf(folder))
      .list()
      .map((entry) => ({ name: entry.name, kind: entry instanceof File ? "file" : "folder" }));
  }

  readText(file: string): Promise<string> {
    return new File(addressOf(file)).text();
  }

  async writeText(file: string, text: string): Promise<void> {
    await this.createFolder(pathParts(file).folder);
    new File(addressOf(file)).write(text);
  }

  async createFolder(folder: string): Promise<void> {
    new Directory(addressOf(folder)).create({ intermediates: true, idempotent: true });
  }

  async move(from: string, to: string): Promise<void> {
    if (from === to) return;
    await this.createFolder(pathParts(to).folder);
    if (new Directory(addressOf(to)).exists) throw new Error(`In the way: ${to}`);
    // `File.move` deletes the target before it renames: a crash in between would lose the text.
    // This one is a single rename of the system's.
    await moveAsync({ from: addressOf(from), to: addressOf(to) });
  }

  async delete(path: string): Promise<void> {
    const entry = await this.entry(path);
    if (entry === null) return;
    const Kind = entry.kind === "folder" ? Directory : File;
    new Kind(addressOf(path)).delete();
  }
}

/** Names may hold "#", "%" or "?", which mean something in an address. */
function addressOf(path: string): string {
  const names = path.split("/").map(encodeURIComponent);
  return `${Paths.document.uri.replace(/\/$/, "")}/${names.join("/")}`;
}
