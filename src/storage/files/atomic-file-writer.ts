import { serializeJson } from "@/domain/core/json-text";
import { parse, type Schema } from "@/domain/core/schema";
import type { FileTreeBackend } from "./backend/file-tree-backend";
import { assertSafeWorkspacePath } from "./backend/file-tree-paths";
import { type CreateOperationId, safeSuffix } from "./operation-ids";
import { textMismatchKind, WriteVerificationError } from "./write-verification";

/**
 * Writes texts that must not be lost. A file holds its old text or its new one, whole, whenever the
 * app dies, and no write counts before the device has given the same text back.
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
      await this.backend.move(temporary, path, true); // from here on the new text holds
      await this.verify(path, text, path, "commit");
    } catch (failure) {
      // What went wrong first is the news; a temporary that stays is removed at the next start.
      await this.backend.delete(temporary).catch(() => {});
      throw failure;
    }
  }

  /** Writes what a reader will get back, so that no record is stored that cannot be opened. */
  async writeJson<T>(path: string, value: unknown, schema: Schema<T>): Promise<T> {
    const text = serializeJson(parse(schema, value));
    const stored = parse(schema, JSON.parse(text));
    await this.write(path, text);
    return stored;
  }

  /** Puts a text ready for `commitStaged`, in a staging folder that the caller looks after. */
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

  /** Compares a file with the text it should hold; a failure names the file that it is for. */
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
