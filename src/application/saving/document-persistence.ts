import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import {
  sameWorkspaceDocument,
  workspaceDocumentKey,
  workspaceSelectionIsReadOnly,
} from "@/application/workspace/document-selection";
import { toAppError } from "@/domain/core/app-error";
import {
  digestOf,
  type UnsavedText,
  type UnsavedTextJournal,
} from "@/storage/workspace/unsaved-text-journal";
import type { IndexTimesPersistence } from "./index-times";
import { createPersistenceSchedule } from "./persistence-schedule";

export type DocumentSaveItem = UnsavedText;

export interface DocumentStorage {
  readonly textJournal: Pick<UnsavedTextJournal, "keep" | "forget">;
  readonly root: Pick<QuillmereService["root"], "saveDocument">;
  readonly documents: Pick<QuillmereService["documents"], "save">;
}

/**
 * Keeps the texts that the author types on disk.
 *
 * One drain at a time writes what is pending, the newest text of each document; whoever needs a text
 * to be safe joins it. Text typed during a write goes out with the next round of the same drain.
 */
export class DocumentPersistence {
  private readonly pending = new Map<string, DocumentSaveItem>();
  private readonly autoSave = createPersistenceSchedule(() => this.saveScheduled());
  private running: Promise<void> | null = null;
  /** What the open document's file holds: the text known to be there, or that of a write since. */
  private onDisk: readonly [known: string] | readonly [known: string, tried: string] = [""];
  /** The digests of the writes between those two: one that failed may have landed all the same. */
  private readonly failedWrites = new Set<string>();
  private hasJournalEntry = false;

  constructor(
    private readonly store: StoreAccess,
    private readonly storage: DocumentStorage,
    private readonly indexTimes: Pick<IndexTimesPersistence, "schedule">,
  ) {}

  captureDocument(): DocumentSaveItem {
    const { activeDocument, document } = this.store.get();
    return { selection: activeDocument, content: document };
  }

  /** Records the stored text at the start of an edit. */
  acceptStoredText(text: string): void {
    this.onDisk = [text];
    this.failedWrites.clear();
  }

  scheduleDocument(item: DocumentSaveItem): void {
    if (!this.store.get().preferences.autoSave) {
      this.store.set({ saveState: "unsaved" });
      return;
    }
    this.queue(item);
    const saveState = this.running !== null ? "saving" : "unsaved";
    // Runs on every keystroke, and each state change calls all subscribers.
    if (this.store.get().saveState !== saveState) this.store.set({ saveState });
    this.autoSave.schedule();
  }

  cancelScheduledDocument(): void {
    this.autoSave.cancel();
    if (this.running === null && this.store.get().saveState === "saving") {
      this.store.set({ saveState: "unsaved" });
    }
  }

  /** Completes when the text is on disk; fails as its write fails. */
  async flushDocument(item: DocumentSaveItem = this.captureDocument()): Promise<void> {
    this.autoSave.cancel();
    this.queue(item);
    this.store.set({ saveState: "saving" });
    await this.drain();
    if (this.pending.size > 0) await this.drain();
  }

  /** Flushes the open text, which is safe from this call on: the app may be gone before the write. */
  journalAndFlush(): Promise<void> {
    const item = this.captureDocument();
    this.storage.textJournal.keep(item, [...this.onDisk.map(digestOf), ...this.failedWrites]);
    this.hasJournalEntry = true;
    return this.flushDocument(item);
  }

  private saveScheduled(): void {
    if (this.store.get().preferences.autoSave) {
      this.drain().catch(() => {}); // the save state shows it
    } else {
      this.store.set({ saveState: "unsaved" });
    }
  }

  private queue(item: DocumentSaveItem): void {
    this.pending.set(workspaceDocumentKey(item.selection), item);
  }

  private drain(): Promise<void> {
    if (this.running !== null) return this.running;
    if (this.pending.size === 0) return Promise.resolve();
    this.autoSave.cancel();
    this.running = Promise.resolve()
      .then(() => this.writePending())
      .finally(() => {
        this.running = null;
        if (this.pending.size === 0) this.autoSave.cancel();
      });
    return this.running;
  }

  private async writePending(): Promise<void> {
    const { get, set } = this.store;
    set({ saveState: "saving" });
    try {
      for (const [key, item] of this.pending) {
        this.pending.delete(key);
        await this.write(item).then(
          () => this.followTyping(item),
          (failure) => this.retryWithNewerText(key, item, failure),
        );
      }
    } catch (failure) {
      set({ saveState: "error", lastError: toAppError(failure) });
      throw failure;
    }
    if (this.hasJournalEntry) this.storage.textJournal.forget();
    this.hasJournalEntry = false;
    if (get().saveState !== "unsaved") set({ saveState: "saved" });
  }

  private async write({ selection, content }: DocumentSaveItem): Promise<void> {
    const [known, failed] = this.onDisk;
    if (failed !== undefined) this.failedWrites.add(digestOf(failed));
    this.onDisk = [known, content];
    if (selection === null) {
      await this.storage.root.saveDocument(content);
    } else if (!workspaceSelectionIsReadOnly(this.store.get().workspaceTrees, selection)) {
      this.indexTimes.schedule();
      await this.storage.documents.save(selection, content);
    }
    this.acceptStoredText(content);
  }

  private followTyping(written: DocumentSaveItem): void {
    const { preferences } = this.store.get();
    const newer = this.textTypedSince(written);
    if (newer === null || this.pending.has(workspaceDocumentKey(newer.selection))) return;
    if (preferences.autoSave) this.queue(newer);
    else this.store.set({ saveState: "unsaved" });
  }

  private retryWithNewerText(key: string, failed: DocumentSaveItem, failure: unknown): void {
    if (this.pending.has(key)) return; // a newer text is written next
    const newer = this.textTypedSince(failed);
    if (newer === null) throw failure;
    this.queue(newer);
  }

  private textTypedSince({ selection, content }: DocumentSaveItem): DocumentSaveItem | null {
    const shown = this.captureDocument();
    const isOpen = sameWorkspaceDocument(shown.selection, selection);
    return isOpen && shown.content !== content ? shown : null;
  }
}
