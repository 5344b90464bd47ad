import type { ReplaceableRecord } from "@/domain/workspace/replaceable-records";
import type { FileTreeBackend } from "./backend/file-tree-backend";
import type { CorruptFileBackup } from "./corrupt-file-backup";

interface RecordFile {
  readonly path: string;
  /** Fails when the file can't be read. */
  read(): Promise<unknown>;
}

/** The way on from a record that stays unreadable, since nobody can repair a file on a phone. */
export class ReplaceableRecords {
  constructor(
    private readonly backend: FileTreeBackend,
    private readonly corruptBackup: CorruptFileBackup,
    private readonly files: Readonly<Record<ReplaceableRecord, readonly RecordFile[]>>,
  ) {}

  async isUnreadable(record: ReplaceableRecord): Promise<boolean> {
    return (await this.unreadablePaths(record)).length > 0;
  }

  /** Keeps what can't be read under another name. The next load finds nothing, and begins anew. */
  async setAside(record: ReplaceableRecord): Promise<void> {
    for (const path of await this.unreadablePaths(record)) await this.corruptBackup.move(path);
  }

  private async unreadablePaths(record: ReplaceableRecord): Promise<readonly string[]> {
    const paths: string[] = [];
    for (const { path, read } of this.files[record]) {
      const isReadable = await read().then(
        () => true,
        () => false,
      );
      if (!isReadable && (await this.backend.exists(path))) paths.push(path);
    }
    return paths;
  }
}
