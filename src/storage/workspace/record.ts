import { parse, type Schema } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";

export interface WorkspaceRecordOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
}

/** A JSON file at the workspace's root, cached until the file's version changes. */
export class WorkspaceRecord<T> {
  private readonly path: string;
  private readonly schema: Schema<T>;
  private readonly options: WorkspaceRecordOptions;
  private readonly files: ParsedFileCache<T>;
  private readonly writes = new ProjectOperationQueue();
  /** What was last read or written, for when the device fails later. */
  private latest: T | null = null;
  /** There is a file, and nobody knows what it holds. A write keeps it under another name. */
  isUnread = false;

  constructor(path: string, schema: Schema<T>, options: WorkspaceRecordOptions) {
    this.path = path;
    this.schema = schema;
    this.options = options;
    this.files = new ParsedFileCache(options.backend, (file) =>
      readValidatedJson(options.backend, file, schema),
    );
  }

  /** Null when there is no file. */
  read(): Promise<T | null> {
    return this.files.read(this.path);
  }

  /**
   * The same, but a damaged file is moved aside and counts as missing. So does one that the device
   * fails to read, which stays where it is.
   */
  async readOrSetAside(onBackup: (backupPath: string) => void): Promise<T | null> {
    try {
      this.latest = await this.read();
      this.isUnread = false;
    } catch (failure) {
      const isDamaged = failure instanceof InvalidWorkspaceJsonError;
      if (isDamaged) {
        onBackup(await this.options.corruptBackup.move(this.path));
        this.latest = null;
      }
      this.isUnread = this.latest === null && !isDamaged;
    }
    return this.latest;
  }

  write(value: unknown): Promise<T> {
    return this.writes.enqueue(this.path, async () => {
      const record = parse(this.schema, value);
      if (this.isUnread) await this.options.corruptBackup.move(this.path);
      this.isUnread = false;
      await this.options.writer.write(this.path, serializeJson(record));
      await this.files.store(this.path, record);
      this.latest = record;
      return record;
    });
  }
}
