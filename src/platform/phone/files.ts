import { requireOptionalNativeModule } from "expo";
import { Directory, File } from "expo-file-system";
import {
  documentDirectory,
  moveAsync,
  readDirectoryAsync,
  writeAsStringAsync,
} from "expo-file-system/legacy";
import { pathParts } from "@/platform/path-parts";
import type {
  BinaryFiles,
  DeviceFiles,
  FileEntry,
  FolderEntry,
  ListedEntry,
} from "@/platform/platform";

/** The script's side of modules/file-flusher. */
export interface FileFlusher {
  /** Of a folder, all files in it. Fails when one is missing. */
  flush(uris: readonly string[]): Promise<void>;
}

/** Creating a `File` or `Directory` costs a millisecond or more, so each call creates few. */
export class PhoneFiles implements DeviceFiles, BinaryFiles {
  async entry(path: string): Promise<FileEntry | FolderEntry | null> {
    if (path !== "") {
      const file = new File(fileUri(path));
      if (file.exists) {
        const { size, modificationTime } = file.info();
        return { kind: "file", size: size ?? null, modifiedAt: modificationTime ?? null };
      }
    }
    return new Directory(folderUri(path)).exists ? { kind: "folder" } : null;
  }

  async list(folder: string): Promise<readonly ListedEntry[]> {
    const entries = new Directory(folderUri(folder)).listAsRecords();
    // A folder that is missing or unreadable comes out empty above, and fails here.
    if (entries.length === 0) await readDirectoryAsync(folderUri(folder));
    return entries.map(({ uri, isDirectory }) => ({
      name: decodeURIComponent(pathParts(uri.replace(/\/$/, "")).name),
      kind: isDirectory ? "folder" : "file",
    }));
  }

  readText(file: string): Promise<string> {
    return new File(fileUri(file)).text();
  }

  readBytes(file: string): Promise<Uint8Array<ArrayBuffer>> {
    return new File(fileUri(file)).bytes();
  }

  readBase64(file: string): Promise<string> {
    return new File(fileUri(file)).base64();
  }

  async imageUri(file: string): Promise<string> {
    return fileUri(file);
  }

  async writeText(path: string, text: string): Promise<void> {
    await this.prepareFolder(path);
    // Works in another thread. `File.write` would stop the screen while it encodes a novel's index.
    await writeAsStringAsync(fileUri(path), text);
  }

  async writeBytes(path: string, bytes: Uint8Array): Promise<void> {
    const file = await this.prepareFolder(path);
    file.write(bytes);
  }

  private async prepareFolder(path: string): Promise<File> {
    const file = new File(fileUri(path));
    if (!file.exists) await this.createFolder(pathParts(path).folder);
    return file;
  }

  async flush(paths: readonly string[]): Promise<void> {
    // Expo Go lacks our module: there, a power cut may cost the latest texts.
    await requireOptionalNativeModule<FileFlusher>("QuillmereFileFlusher")?.flush(
      paths.map(fileUri),
    );
  }

  async createFolder(folder: string): Promise<void> {
    new Directory(folderUri(folder)).create({ intermediates: true, idempotent: true });
  }

  async move(from: string, to: string): Promise<void> {
    if (from === to) return;
    await this.createFolder(pathParts(to).folder);
    if (new Directory(folderUri(to)).exists) throw new Error(`A folder is in the way: ${to}`);
    // `File.move` deletes the target before it renames: a crash in between would lose the text.
    // This one is a single rename of the system's.
    await moveAsync({ from: fileUri(from), to: fileUri(to) });
  }

  async delete(path: string): Promise<void> {
    const file = new File(fileUri(path));
    const found = file.exists ? file : new Directory(folderUri(path));
    if (found.exists) found.delete();
  }
}

/** Names may hold "#", "%" or "?", which mean something in a URI. */
function fileUri(path: string): string {
  const { folder, name } = pathParts(path);
  return folderUri(folder) + encodeURIComponent(name);
}

function folderUri(folder: string): string {
  return folder === "" ? (documentDirectory ?? "") : `${fileUri(folder)}/`;
}
