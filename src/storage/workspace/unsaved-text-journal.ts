import * as v from "valibot";
import type { RecordOf } from "@/domain/core/schema";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import {
  selectionKey,
  type WorkspaceDocumentSelection,
  workspaceDocumentSelectionSchema,
} from "@/domain/core/workspace-records";
import { recoveryWarning } from "@/domain/workspace/recovery-warning";
import type { InstantNotes } from "@/platform/platform";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { NotedRecord } from "@/storage/files/noted-record";
import type { WorkspaceBootstrap } from "./loads";

export interface UnsavedText {
  /** Null for the text that is there before the first work. */
  readonly selection: WorkspaceDocumentSelection | null;
  readonly content: string;
}

const textJournalSchema = v.strictObject({
  selection: v.nullable(workspaceDocumentSelectionSchema),
  content: v.string(),
  /** The digests of the texts that this one may take the place of. */
  replaces: v.array(v.string()),
});
type NotedWords = RecordOf<typeof textJournalSchema>;

type SaveText = (text: UnsavedText) => Promise<void>;

interface UnsavedTextJournalOptions {
  readonly notes: InstantNotes;
  readonly backend: FileTreeBackend;
}

/**
 * What was being typed when the app went away. A save takes many steps and a closing page has the
 * time for none, so the text is noted at once, and saved at the next start.
 *
 * A note can outlive its save, as after a power cut. So it names the texts that it came from, and
 * never takes the place of any other.
 */
export class UnsavedTextJournal {
  /** The newest first. */
  private readonly note: NotedRecord<readonly NotedWords[]>;
  private readonly backend: FileTreeBackend;
  /** Those for which this start found no room. The note is all there is of them, so they stay in it. */
  private waiting: readonly NotedWords[] = [];

  constructor({ notes, backend }: UnsavedTextJournalOptions) {
    this.note = new NotedRecord<readonly NotedWords[]>(
      notes,
      "last-words",
      v.array(textJournalSchema),
    );
    this.backend = backend;
  }

  keep({ selection, content }: UnsavedText, replaces: readonly string[]): void {
    this.note.keep([{ selection, content, replaces }, ...this.waiting]);
  }

  forget(): void {
    if (this.waiting.length === 0) this.note.forget();
    else this.note.keep(this.waiting);
  }

  /** The workspace of a start, with the last words saved in its open document or else set aside. */
  async recover(opened: WorkspaceBootstrap, save: SaveText): Promise<WorkspaceBootstrap> {
    const allNoted = this.note.read();
    if (allNoted === null) return opened;
    this.waiting = [];
    let recovered = opened;
    for (const noted of allNoted) {
      recovered =
        (await putBack(noted, recovered, save)) ?? (await this.setAside(noted, recovered));
    }
    this.forget();
    return recovered;
  }

  private async setAside(
    noted: NotedWords,
    opened: WorkspaceBootstrap,
  ): Promise<WorkspaceBootstrap> {
    const file = `last-words-${digestOf(noted.content).slice(0, 8)}.md`;
    let warning = `上次退出前的文字未写回文档，已另存为 ${file}。`;
    try {
      await this.backend.write(file, noted.content);
    } catch {
      this.waiting = [...this.waiting, noted];
      warning = "上次退出前的文字暂时无法保存，请检查存储空间后重新打开应用。";
    }
    const others = opened.recoveryWarnings.filter(({ message }) => message !== warning);
    return { ...opened, recoveryWarnings: [...others, recoveryWarning(warning)] };
  }
}

/** The workspace with the words in its open document; null where they can't go there. */
async function putBack(
  noted: NotedWords,
  opened: WorkspaceBootstrap,
  save: SaveText,
): Promise<WorkspaceBootstrap | null> {
  const { content, replaces } = noted;
  if (content === opened.document) return opened;
  const selection = opened.workspace?.activeDocument ?? null;
  if (!mayBeOpen(noted, selection) || !replaces.includes(digestOf(opened.document))) return null;
  try {
    await save({ selection, content });
    return { ...opened, document: content };
  } catch {
    return null; // its work takes no changes
  }
}

/** The text from before the first work may have become a work of its own at this very start. */
function mayBeOpen({ selection }: UnsavedText, open: WorkspaceDocumentSelection | null): boolean {
  return selection === null || (open !== null && selectionKey(selection) === selectionKey(open));
}

export function digestOf(text: string): string {
  return sha256Hex(utf8Encode(text));
}
