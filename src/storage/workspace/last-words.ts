import * as v from "valibot";
import type { RecordOf } from "@/domain/core/schema";
import { workspaceDocumentSelectionSchema } from "@/domain/core/workspace-records";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import type { FileTreeBackend } from "@/storage/files/file-tree-backend";
import { readValidatedJson } from "@/storage/files/validated-json";

const LAST_WORDS_FILE = "last-words.json";

const unsavedTextSchema = v.strictObject({
  selection: v.nullable(workspaceDocumentSelectionSchema),
  content: v.string(),
});
export type UnsavedText = RecordOf<typeof unsavedTextSchema>;

/**
 * What was being typed when the app went away. A save takes many steps, and a browser leaves a closing
 * page the time for one: so the text is put down in one step first, and saved at the next start.
 */
export class LastWords {
  private readonly backend: FileTreeBackend;
  private readonly corruptBackup: CorruptFileBackup;

  constructor(options: { backend: FileTreeBackend; corruptBackup: CorruptFileBackup }) {
    this.backend = options.backend;
    this.corruptBackup = options.corruptBackup;
  }

  keep(text: UnsavedText): Promise<void> {
    return this.backend.write(LAST_WORDS_FILE, JSON.stringify(text));
  }

  /** For when the save has had its time: from then on an old text could only do harm. */
  forget(): Promise<void> {
    return this.backend.delete(LAST_WORDS_FILE);
  }

  /** Tells whether there was a text to save. One that can't be saved now is set aside. */
  async recover(save: (text: UnsavedText) => Promise<void>): Promise<boolean> {
    if (!(await this.backend.exists(LAST_WORDS_FILE))) return false;
    try {
      await save(await readValidatedJson(this.backend, LAST_WORDS_FILE, unsavedTextSchema));
    } catch {
      await this.corruptBackup.move(LAST_WORDS_FILE);
      return false;
    }
    await this.forget();
    return true;
  }
}
