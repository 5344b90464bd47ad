import * as fs from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { FileFlusher } from "@/platform/phone/files";

const documents = () => `${pathToFileURL(process.env.PHONE_DOCUMENTS ?? "")}/`;
const stat = (path: string) => (fs.existsSync(path) ? fs.statSync(path) : undefined);

class Handle {
  readonly uri: string;
  protected readonly path: string;
  constructor(uri: string) {
    // Java's parser of addresses refuses these.
    if (/[\s"<>[\\\]^`{|}]/.test(uri)) throw new Error(`Illegal character in path: ${uri}`);
    this.uri = uri;
    this.path = fileURLToPath(uri);
  }
  validatePath() {}
  delete() {
    fs.rmSync(this.path, { recursive: true });
  }
}

class FileSystemFile extends Handle {
  get exists() {
    return stat(this.path)?.isFile() === true;
  }
  info() {
    const { size, mtimeMs } = fs.statSync(this.path);
    return { exists: true, size, modificationTime: Math.floor(mtimeMs) };
  }
  get size() {
    return stat(this.path)?.size ?? 0;
  }
  write(content: string | Uint8Array) {
    fs.writeFileSync(this.path, content);
  }
  async bytes() {
    return new Uint8Array(fs.readFileSync(this.path));
  }
  async base64() {
    return fs.readFileSync(this.path, "base64");
  }
  textSync() {
    return fs.readFileSync(this.path, "utf8");
  }
  async text() {
    return this.textSync();
  }
}

class FileSystemDirectory extends Handle {
  get exists() {
    return stat(this.path)?.isDirectory() === true;
  }
  create({ intermediates = false, idempotent = false } = {}) {
    if (this.exists && !idempotent) throw new Error("It already exists.");
    if (!this.exists) fs.mkdirSync(this.path, { recursive: intermediates });
  }
  listAsRecords() {
    if (!stat(this.path)) return [];
    return fs.readdirSync(this.path, { withFileTypes: true }).map((entry) => ({
      isDirectory: entry.isDirectory(),
      uri: `${pathToFileURL(join(this.path, entry.name))}${entry.isDirectory() ? "/" : ""}`,
    }));
  }
}

/** The Kotlin half of the file library over a real folder; its JavaScript half runs as it is. */
export const fileSystem = () => ({
  FileSystemFile,
  FileSystemDirectory,
  FileSystemUploadTask: class {},
  FileSystemDownloadTask: class {},
  documentDirectory: documents(),
  cacheDirectory: `${documents()}cache/`,
});

export const fileFlusher: FileFlusher = {
  async flush(uris) {
    for (const uri of uris) fs.accessSync(fileURLToPath(uri));
  },
};

export const legacyFileSystem = () => ({
  documentDirectory: documents(),
  cacheDirectory: `${documents()}cache/`,
  moveAsync: async ({ from, to }: { from: string; to: string }) =>
    fs.renameSync(fileURLToPath(from), fileURLToPath(to)),
  writeAsStringAsync: async (uri: string, text: string) =>
    fs.writeFileSync(fileURLToPath(uri), text),
  readDirectoryAsync: async (uri: string) => fs.readdirSync(fileURLToPath(uri)),
});
