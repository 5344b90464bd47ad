import { parse, type Schema } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { FileTreeBackend } from "./backend/file-tree-backend";
import { assertSafeWorkspacePath } from "./backend/file-tree-paths";
import { type CreateOperationId, safeSuffix } from "./operation-ids";
import type { TextNotes } from "./text-notes";
import { textMismatchKind, WriteVerificationError } from "./write-verification";

export interface AtomicFileWriterOptions {
  readonly backend: FileTreeBackend;
  readonly createOperationId: CreateOperationId;
  /** Absent where no text of the author's is written. */
  readonly textNotes?: TextNotes;
}

/**
 * Writes files atomically: after a crash or a power cut a file holds its whole old text or its whole
 * new one. Every write is read back and compared.
 */
export class AtomicFileWriter {
  private readonly backend: FileTreeBackend;
  private readonly createOperationId: CreateOperationId;
  private readonly textNotes: TextNotes | undefined;

  constructor(options: AtomicFileWriterOptions) {
    this.backend = options.backend;
    this.createOperationId = options.createOperationId;
    this.textNotes = options.textNotes;
  }

  async write(path: string, text: string): Promise<void> {
    await this.noteEdit(path, text);
    return this.replace(path, text, "text and move");
  }

  /**
   * For a new file that counts only once a record names it. That one is written later, and its flush
   * secures this move as well. A sync can bring thousands of them, and on a phone each flush of a move
   * may take 20 ms.
   */
  writeForRecord(path: string, text: string): Promise<void> {
    return this.replace(path, text, "text");
  }

  /**
   * For many files at once, while an intent holds their texts. Only a crash is safe until the caller
   * has flushed them all, which must be before it deletes the intent. The caller also records the
   * texts that become shorter.
   */
  writeUnflushed(path: string, text: string): Promise<void> {
    return this.replace(path, text, "nothing");
  }

  /** Validates the record first, so that nothing is stored that cannot be read again. */
  async writeJson<T>(path: string, value: unknown, schema: Schema<T>): Promise<T> {
    const text = serializeJson(parse(schema, value));
    const stored = parse(schema, JSON.parse(text));
    await this.write(path, text);
    return stored;
  }

  /**
   * Writes and verifies a text for `commitStaged`. The caller flushes all staged texts before its
   * commit point, and cleans up the staging folder.
   */
  async stage(staged: string, path: string, text: string): Promise<void> {
    assertSafeWorkspacePath(path);
    await this.backend.write(staged, text);
    await this.verify(staged, text, path, "temporary");
  }

  /** Moves a staged text to its place, and gives the version that the file has now. */
  async commitStaged(staged: string, path: string, text: string): Promise<string | null> {
    await this.noteEdit(path, text);
    await this.backend.move(staged, path, true);
    const version = await this.backend.fileVersion(path);
    await this.verify(path, text, path, "commit");
    return version;
  }

  /** Compares a file with the text it should hold; the error names the target file. */
  async verify(
    file: string,
    expected: string,
    path: string,
    stage: WriteVerificationError["stage"],
  ): Promise<void> {
    const actual = await this.backend.read(file);
    if (actual === expected) return;
    throw new WriteVerificationError(path, stage, textMismatchKind(expected, actual));
  }

  private async noteEdit(path: string, text: string): Promise<void> {
    if (!this.textNotes || !path.endsWith(".md")) return;
    const before = await this.backend.read(path).catch(() => null); // a new file, as a rule
    if (before !== null) this.textNotes.recordEdit({ path, before, after: text });
  }

  private async replace(
    path: string,
    text: string,
    flushed: "text and move" | "text" | "nothing",
  ): Promise<void> {
    const temporary = `${assertSafeWorkspacePath(path)}.tmp-${safeSuffix(this.createOperationId())}`;
    try {
      await this.backend.write(temporary, text);
      if (flushed !== "nothing") await this.backend.flush([temporary]);
      await this.verify(temporary, text, path, "temporary");
      await this.backend.move(temporary, path, true); // commit point
      // Or a power cut takes the move back.
      if (flushed === "text and move") await this.backend.flush([path]);
      await this.verify(path, text, path, "commit");
    } catch (failure) {
      // The first failure is the one reported; the next start removes a leftover temporary file.
      await this.backend.delete(temporary).catch(() => {});
      throw failure;
    }
  }
}
