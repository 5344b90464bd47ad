import * as v from "valibot";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import { type LibrarySelection, librarySelectionSchema } from "@/domain/catalog/library/selection";
import type { RecordOf } from "@/domain/core/schema";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import {
  type WorkspaceDocumentSelection,
  workspaceDocumentSelectionSchema,
} from "@/domain/core/workspace-records";
import type { InstantNotes } from "@/platform/platform";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { JournaledRecord } from "@/storage/files/journaled-record";
import { selectionFilePath } from "@/storage/files/layout/project-paths";
import type { FoundTexts } from "./found-texts";
import type { RootContent } from "./legacy/root-content";
import type { ProjectDocumentCoordinator } from "./projects/documents";

export interface UnsavedText {
  /** Null for the root text. */
  readonly selection: WorkspaceDocumentSelection | LibrarySelection | null;
  readonly content: string;
}

export interface TextRecovery {
  /** With entries a document may have changed, even by a save that failed: load it again. */
  readonly hadEntries: boolean;
  readonly warnings: readonly string[];
}

const entrySchema = v.strictObject({
  selection: v.nullable(v.union([workspaceDocumentSelectionSchema, librarySelectionSchema])),
  content: v.string(),
  /** The digests of the texts that this one may replace. */
  replaces: v.array(v.string()),
  /** Its document has refused it before, so the next start may save it apart. */
  hasFailed: v.optional(v.literal(true)),
});
type JournalEntry = RecordOf<typeof entrySchema>;

interface UnsavedTextJournalOptions {
  readonly notes: InstantNotes;
  readonly backend: FileTreeBackend;
  readonly documents: Pick<ProjectDocumentCoordinator, "read" | "save">;
  readonly libraries: Pick<
    LibraryManagementRepository,
    "catalog" | "loadDocument" | "saveDocument"
  >;
  readonly root: Pick<RootContent, "readDocument" | "saveDocument" | "importedDocument">;
  readonly foundTexts: FoundTexts;
}

/**
 * The text that was unsaved when the app left the foreground. A save takes many asynchronous steps
 * and a closing page has time for none, so the text is journaled at once and saved at the next start.
 *
 * An entry can outlive its save, as after a power cut. So it lists the texts that it was typed over,
 * and never replaces any other.
 */
export class UnsavedTextJournal {
  /** The newest entry comes first. */
  private readonly note: JournaledRecord<readonly JournalEntry[]>;
  /** Entries that this start failed to save. The journal is their only copy, so they stay in it. */
  private postponed: readonly JournalEntry[] = [];
  /** The start found no entries. Its read may have failed, so the first write looks again. */
  private mayHaveMissedEntries = false;

  constructor(private readonly options: UnsavedTextJournalOptions) {
    this.note = new JournaledRecord<readonly JournalEntry[]>(
      options.notes,
      "last-words",
      v.array(entrySchema),
    );
  }

  keep({ selection, content }: UnsavedText, replaces: readonly string[]): void {
    this.lookForMissedEntries();
    this.note.keep([{ selection, content, replaces }, ...this.postponed]);
  }

  /** Keeps a text that its document doesn't take. The next start saves it apart. */
  postpone({ selection, content }: UnsavedText): void {
    this.lookForMissedEntries();
    this.postponed = [{ selection, content, replaces: [], hasFailed: true }, ...this.postponed];
    this.forget();
  }

  forget(): void {
    if (this.postponed.length === 0) this.note.forget();
    else this.note.keep(this.postponed);
  }

  /** Drops the postponed entries of a work that the author has deleted. */
  forgetWork(projectId: string): void {
    this.postponed = this.postponed.filter(
      ({ selection }) =>
        !selection || !("projectId" in selection && selection.projectId === projectId),
    );
    this.forget();
  }

  /** Drops the postponed entries too, when all works have been replaced. */
  discard(): void {
    this.postponed = [];
    this.note.forget();
  }

  /** Saves each entry into its own document, or as a work of its own if that doesn't take it. */
  async recover(): Promise<TextRecovery> {
    const entries = this.note.read();
    this.mayHaveMissedEntries = entries === null;
    if (entries === null) return { hadEntries: false, warnings: [] };
    const warnings = new Set<string>();
    const postponed: JournalEntry[] = [];
    for (const entry of entries) {
      try {
        const isPlaced = await this.restore(entry).catch((failure) => {
          if (entry.hasFailed) return false; // a damaged or locked work may never take it
          throw failure;
        });
        if (!isPlaced && /\S/.test(entry.content)) warnings.add(await this.saveApart(entry));
      } catch {
        postponed.push({ ...entry, hasFailed: true });
        warnings.add("上次退出前的文字暂时无法保存，请检查存储空间后重新打开应用。");
      }
    }
    this.postponed = postponed;
    this.forget();
    return { hadEntries: true, warnings: [...warnings] };
  }

  private lookForMissedEntries(): void {
    if (this.mayHaveMissedEntries) this.postponed = this.note.read() ?? this.postponed;
    this.mayHaveMissedEntries = false;
  }

  private async restore(entry: JournalEntry): Promise<boolean> {
    const { selection } = entry;
    if (selection && "libraryId" in selection) return this.restoreLibraryDocument(entry, selection);
    if (selection) return this.restoreDocument(entry, selection);
    const { root } = this.options;
    // This very start may have imported the root text. The new one is empty, and would take any entry.
    const imported = await root.importedDocument();
    if (imported) return this.restoreDocument(entry, imported);
    return replaceText(entry, await root.readDocument(), (text) => root.saveDocument(text));
  }

  private async restoreDocument(
    entry: JournalEntry,
    selection: WorkspaceDocumentSelection,
  ): Promise<boolean> {
    const { backend, documents } = this.options;
    if (!(await backend.exists(selectionFilePath(selection)))) {
      const isListed = await documents.read(selection).then(
        () => true,
        () => false,
      );
      if (!isListed) return false;
      await documents.save(selection, entry.content); // the file was lost, and this may be the only copy
      return true;
    }
    const { content } = await documents.read(selection);
    return replaceText(entry, content, (text) => documents.save(selection, text));
  }

  private async restoreLibraryDocument(
    entry: JournalEntry,
    selection: LibrarySelection,
  ): Promise<boolean> {
    const { libraries } = this.options;
    const { skills, materials } = await libraries.catalog();
    const library = [...skills, ...materials].find(({ id }) => id === selection.libraryId);
    const { entryId } = selection;
    if (!library || (entryId !== null && !library.entries.some(({ id }) => id === entryId))) {
      return false;
    }
    const { content, revision } = await libraries.loadDocument(selection);
    return replaceText(entry, content, (text) => libraries.saveDocument(selection, text, revision));
  }

  private async saveApart({ selection, content }: JournalEntry): Promise<string> {
    const formerTitle = selection && "title" in selection ? selection.title : "上次退出前的文字";
    const title = await this.options.foundTexts.save(
      [content],
      formerTitle,
      digestOf(content).slice(0, 16),
    );
    return `上次退出前的文字没能放回原来的文档，已另存为新作品“${title}”。`;
  }
}

/** False when the stored text is none that the entry may replace, and lacks some of it. */
async function replaceText(
  { content, replaces }: JournalEntry,
  stored: string,
  save: (text: string) => Promise<unknown>,
): Promise<boolean> {
  if (stored === content) return true;
  if (!replaces.includes(digestOf(stored))) return containsLinesOf(content, stored);
  await save(content);
  return true;
}

/** Whether all lines of a text still stand in another, in their order, though perhaps written on. */
function containsLinesOf(text: string, other: string): boolean {
  const lines = writtenLinesOf(other);
  let next = 0;
  return writtenLinesOf(text).every((line) => {
    while (next < lines.length && !lines[next]?.startsWith(line)) next++;
    return next++ < lines.length;
  });
}

function writtenLinesOf(text: string): readonly string[] {
  return text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
}

export function digestOf(text: string): string {
  return sha256Hex(utf8Encode(text));
}
