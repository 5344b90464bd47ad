import { parse, type Schema } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { FileTreeBackend } from "./backend/file-tree-backend";
import { assertSafeWorkspacePath } from "./backend/file-tree-paths";
import { type CreateOperationId, safeSuffix } from "./operation-ids";
import { textMismatchKind, WriteVerificationError } from "./write-verification";

/**
 * Writes files atomically: after a crash a file holds its whole old text or its whole new one.
 * Every write is read back and compared.
 */
export class AtomicFileWriter {
  private readonly backend: FileTreeBackend;
  private readonly createOperationId: CreateOperationId;

  constructor(options: { backend: FileTreeBackend; createOperationId: CreateOperationId }) {
    this.backend = options.backend;
    this.createOperationId = options.createOperationId;
  }

  async write(path: string, text: string): Promise<void> {
    const temporary = `${assertSafeWorkspacePath(path)}.tmp-${safeSuffix(this.createOperationId())}`;
    try {
      await this.backend.write(temporary, text);
      await this.verify(temporary, text, path, "temporary");
      await this.backend.move(temporary, path, true); // commit point
      await this.verify(path, text, path, "commit");
    } catch (failure) {
      // The first failure is the one reported; the next start removes a leftover temporary file.
      await this.backend.delete(temporary).catch(() => {});
      throw failure;
    }
  }

  /** Validates the record first, so that nothing is stored that cannot be read again. */
  async writeJson<T>(path: string, value: unknown, schema: Schema<T>): Promise<T> {
    const text = serializeJson(parse(schema, value));
    const stored = parse(schema, JSON.parse(text));
    await this.write(path, text);
    return stored;
  }

  /** Writes and verifies a text for `commitStaged`. The caller cleans up the staging folder. */
  async stage(staged: string, path: string, text: string): Promise<void> {
    assertSafeWorkspacePath(path);
    await this.backend.write(staged, text);
    await this.verify(staged, text, path, "temporary");
  }

  /** Moves a staged text to its place, and gives the version that the file has now. */
  async commitStaged(staged: string, path: string, text: string): Promise<string | null> {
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
}
