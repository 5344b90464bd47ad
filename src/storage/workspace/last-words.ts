import * as v from "valibot";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import {
  selectionKey,
  type WorkspaceDocumentSelection,
  workspaceDocumentSelectionSchema,
} from "@/domain/core/workspace-records";
import type { InstantNotes } from "@/platform/platform";
import type { FileTreeBackend } from "@/storage/files/file-tree-backend";
import { NotedRecord } from "@/storage/files/noted-record";
import type { WorkspaceBootstrap } from "./workspace-loads";

export interface UnsavedText {
  /** Null for the text that is there before the first work. */
  readonly selection: WorkspaceDocumentSelection | null;
  readonly content: string;
}

const lastWordsSchema = v.strictObject({
  selection: v.nullable(workspaceDocumentSelectionSchema),
  content: v.string(),
  /** The digests of the texts that this one may take the place of. */
  replaces: v.array(v.string()),
});

interface LastWordsOptions {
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
export class LastWords {
  private readonly note;
  private readonly backend: FileTreeBackend;

  constructor({ notes, backend }: LastWordsOptions) {
    this.note = new NotedRecord(notes, "last-words", lastWordsSchema);
    this.backend = backend;
  }

  keep({ selection, content }: UnsavedText, earlierTexts: readonly string[]): void {
    this.note.keep({ selection, content, replaces: earlierTexts.map(digestOf) });
  }

  forget(): void {
    this.note.forget();
  }

  /** The workspace of a start, with the last words saved in its open document or else set aside. */
  async recover(
    opened: WorkspaceBootstrap,
    save: (text: UnsavedText) => Promise<void>,
  ): Promise<WorkspaceBootstrap> {
    const noted = this.note.read();
    if (noted === null) return opened;
    const { content, replaces } = noted;
    const selection = opened.workspace?.activeDocument ?? null;
    if (content !== opened.document) {
      const fits = mayBeOpen(noted, selection) && replaces.includes(digestOf(opened.document));
      if (!fits) return this.setAside(content, opened);
      try {
        await save({ selection, content });
      } catch {
        return this.setAside(content, opened); // its work takes no changes
      }
    }
    this.forget();
    return { ...opened, document: content };
  }

  private async setAside(content: string, opened: WorkspaceBootstrap): Promise<WorkspaceBootstrap> {
    const file = `last-words-${digestOf(content).slice(0, 8)}.md`;
    let warning = `上次退出前的文字未写回文档，已另存为 ${file}。`;
    try {
      await this.backend.write(file, content);
      this.forget();
    } catch {
      warning = "上次退出前的文字暂时无法保存，请检查存储空间后重新打开应用。";
    }
    return { ...opened, recoveryWarnings: [...opened.recoveryWarnings, warning] };
  }
}

/** The text from before the first work may have become a work of its own at this very start. */
function mayBeOpen({ selection }: UnsavedText, open: WorkspaceDocumentSelection | null): boolean {
  return selection === null || (open !== null && selectionKey(selection) === selectionKey(open));
}

function digestOf(text: string): string {
  return sha256Hex(utf8Encode(text));
}
