import type { AppState, StoreAccess } from "@/application/state";
import type { SaveState } from "@/application/workspace/view-state";
import { toAppError } from "@/domain/core/app-error";
import { mergeTyping } from "@/domain/core/text/merge/change";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import {
  digestOf,
  type UnsavedText,
  type UnsavedTextJournal,
} from "@/storage/workspace/unsaved-text-journal";
import { createPersistenceSchedule } from "./persistence-schedule";

export interface DocumentSaveItem<Selection> {
  readonly selection: Selection;
  readonly content: string;
}

/** Where an editor's text is in the store, and how it is written: a work's, or a library's. */
export interface DocumentSlot<Selection> {
  readonly textField: "document" | "libraryDraft";
  readonly saveStateField: "saveState" | "librarySaveState";
  selection(state: AppState): Selection;
  keyOf(selection: Selection): string;
  /** Whether an agent's change of the stored text is under way, which a save would undo. */
  isStale(state: AppState): boolean;
  /** Where others have changed the text since, nothing is written: it gives theirs. */
  write(item: DocumentSaveItem<Selection>): Promise<string | undefined>;
}

/**
 * Keeps the texts that the author types on disk.
 *
 * One drain at a time writes what is pending, the newest text of each document; whoever needs a text
 * to be safe joins it. Text typed during a write goes out with the next round of the same drain.
 */
export class DocumentPersistence<
  Selection extends UnsavedText["selection"] = WorkspaceDocumentSelection | null,
> {
  private readonly pending = new Map<string, DocumentSaveItem<Selection>>();
  private readonly autoSave = createPersistenceSchedule(() => this.saveScheduled());
  private running: Promise<void> | null = null;
  /** What the open document's file holds: the text known to be there, or that of a write since. */
  private onDisk: readonly [known: string] | readonly [known: string, tried: string] = [""];
  /** The digests of the writes between those two: one that failed may have landed all the same. */
  private readonly failedWrites = new Set<string>();
  private hasJournalEntry = false;

  constructor(
    private readonly store: StoreAccess,
    private readonly slot: DocumentSlot<Selection>,
    private readonly journal: Pick<UnsavedTextJournal, "keep" | "forget">,
  ) {}

  captureDocument(): DocumentSaveItem<Selection> {
    const state = this.store.get();
    return { selection: this.slot.selection(state), content: state[this.slot.textField] };
  }

  /**
   * Shows what the author typed, and schedules its save. While an agent's change of the text is being
   * written it is only journaled, until `carryOver`.
   */
  edit(content: string): void {
    const { selection, content: shown } = this.captureDocument();
    const { autoSave } = this.store.get().preferences;
    if (this.saveState === "saved") this.acceptStoredText(shown);
    const saveState = autoSave && this.saveState === "saving" ? "saving" : "unsaved";
    this.store.set({ [this.slot.textField]: content, [this.slot.saveStateField]: saveState });
    if (this.slot.isStale(this.store.get())) this.keepInJournal();
    else if (autoSave) this.scheduleDocument({ selection, content });
  }

  /** What was typed over the text that an agent's change has replaced, as a change of the new one. */
  carryOver(stored: string): string {
    const [replaced] = this.onDisk;
    const text = mergeTyping(replaced, this.captureDocument().content, stored);
    this.acceptStoredText(stored);
    return text;
  }

  scheduleDocument(item: DocumentSaveItem<Selection>): void {
    if (!this.store.get().preferences.autoSave) {
      this.show("unsaved");
      return;
    }
    this.queue(item);
    const saveState = this.running !== null ? "saving" : "unsaved";
    // Runs on every keystroke, and each state change calls all subscribers.
    if (this.saveState !== saveState) this.show(saveState);
    this.autoSave.schedule();
  }

  cancelScheduledDocument(): void {
    this.autoSave.cancel();
    if (this.running === null && this.saveState === "saving") this.show("unsaved");
  }

  /** Automatic saving was switched on or off. What waited for it is saved. */
  followAutoSave(isOn: boolean): void {
    if (!isOn) this.cancelScheduledDocument();
    else if (this.saveState === "unsaved") this.scheduleDocument(this.captureDocument());
  }

  /** Completes when the text is on disk; fails as its write fails. */
  async flushDocument(item = this.captureDocument()): Promise<void> {
    this.autoSave.cancel();
    this.queue(item);
    this.show("saving");
    await this.drain();
    if (this.pending.size > 0) await this.drain();
  }

  /** Flushes the open text, which is safe from this call on: the app may be gone before the write. */
  async journalAndFlush(): Promise<void> {
    const item = this.keepInJournal();
    if (!this.slot.isStale(this.store.get())) await this.flushDocument(item);
  }

  private keepInJournal(): DocumentSaveItem<Selection> {
    const item = this.captureDocument();
    this.journal.keep(item, [...this.onDisk.map(digestOf), ...this.failedWrites]);
    this.hasJournalEntry = true;
    return item;
  }

  private get saveState(): SaveState {
    return this.store.get()[this.slot.saveStateField];
  }

  private show(saveState: SaveState): void {
    this.store.set({ [this.slot.saveStateField]: saveState });
  }

  private acceptStoredText(text: string): void {
    this.onDisk = [text];
    this.failedWrites.clear();
  }

  private saveScheduled(): void {
    if (this.store.get().preferences.autoSave) {
      this.drain().catch(() => {}); // the save state shows it
    } else {
      this.show("unsaved");
    }
  }

  private queue(item: DocumentSaveItem<Selection>): void {
    this.pending.set(this.slot.keyOf(item.selection), item);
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
    this.show("saving");
    try {
      for (const [key, item] of this.pending) {
        this.pending.delete(key);
        await this.write(item).then(
          () => this.followTyping(item),
          (failure) => this.retryWithNewerText(key, item, failure),
        );
      }
    } catch (failure) {
      this.store.set({ [this.slot.saveStateField]: "error", lastError: toAppError(failure) });
      throw failure;
    }
    if (this.hasJournalEntry) this.journal.forget();
    this.hasJournalEntry = false;
    if (this.saveState !== "unsaved") this.show("saved");
  }

  private async write(item: DocumentSaveItem<Selection>): Promise<void> {
    const [known, failed] = this.onDisk;
    if (failed !== undefined) this.failedWrites.add(digestOf(failed));
    this.onDisk = [known, item.content];
    const others = await this.slot.write(item);
    if (others === undefined) return this.acceptStoredText(item.content);
    // Shown before it is written: if that fails and lands all the same, the next write knows its own text.
    this.store.set({ [this.slot.textField]: this.carryOver(others) });
    this.queue(this.captureDocument());
  }

  private followTyping(written: DocumentSaveItem<Selection>): void {
    const newer = this.textTypedSince(written);
    if (newer === null || this.pending.has(this.slot.keyOf(newer.selection))) return;
    if (this.store.get().preferences.autoSave) this.queue(newer);
    else this.show("unsaved");
  }

  private retryWithNewerText(
    key: string,
    failed: DocumentSaveItem<Selection>,
    failure: unknown,
  ): void {
    if (this.pending.has(key)) return; // a newer text is written next
    const newer = this.textTypedSince(failed);
    if (newer === null) throw failure;
    this.queue(newer);
  }

  private textTypedSince(written: DocumentSaveItem<Selection>): DocumentSaveItem<Selection> | null {
    const shown = this.captureDocument();
    const isOpen = this.slot.keyOf(shown.selection) === this.slot.keyOf(written.selection);
    return isOpen && shown.content !== written.content ? shown : null;
  }
}
