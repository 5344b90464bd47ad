import type { AppState, StoreAccess } from "@/application/state";
import type { Conversation, ConversationSession } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import type { SessionPart } from "@/domain/conversation/sessions";
import { type AppError, toAppError } from "@/domain/core/app-error";
import { createPersistenceSchedule } from "./persistence-schedule";

const CONVERSATION_SAVE_DELAY_MS = 2000;

export interface ConversationSaveItem {
  /** A work's or a library's id; null for the conversation that is there before the first work. */
  readonly projectId: string | null;
  readonly conversation: Conversation;
  /** Which replacement of the conversation this follows. An item of an older one is stale. */
  readonly epoch?: number;
  readonly writeOptions?: ConversationRewrite;
}

/** The conversation of what is open. */
export interface ShownConversation
  extends Pick<ConversationSaveItem, "projectId" | "conversation"> {
  /** It stands in for a conversation that can't be read, and must not replace it. */
  readonly isUnreadable: boolean;
}

/** Where a conversation is in the store, and how it is written: a work's, or a library's. */
export interface ConversationSlot {
  readonly saveStateField: "conversationSaveState" | "libraryConversationSaveState";
  readonly saveErrorField: "conversationSaveError" | "libraryConversationSaveError";
  read(state: AppState): ShownConversation;
  /** The change of the state that puts another conversation in its place. */
  showing(state: AppState, conversation: Conversation): Partial<AppState>;
  write(item: ConversationSaveItem): Promise<void>;
  /** An earlier session of what is open, as it is on disk. */
  readSession(
    state: AppState,
    sessionId: string,
    part: SessionPart,
  ): Promise<ConversationSession | null>;
}

/**
 * Keeps conversations on disk while replies stream into them.
 *
 * Whether one needs writing is decided by its identity, never by comparing messages. When a conversation
 * is replaced or abandoned, its epoch rises, and saves captured before can no longer bring it back.
 */
export class ConversationPersistence {
  private readonly pending = new Map<string | null, ConversationSaveItem>();
  private readonly epochs = new Map<string | null, number>();
  private readonly beingReplaced = new Set<string | null>();
  /** What is known to be on disk as it is. */
  private baseline: ConversationSaveItem | null = null;
  private beingWritten: ConversationSaveItem | null = null;
  private running: Promise<void> | null = null;
  private readonly debounce = createPersistenceSchedule(() => {
    this.drain().catch(() => {}); // the save state shows it
  }, CONVERSATION_SAVE_DELAY_MS);

  constructor(
    private readonly store: StoreAccess,
    private readonly slot: ConversationSlot,
  ) {}

  get shown(): ShownConversation {
    return this.slot.read(this.store.get());
  }

  captureConversation(): ConversationSaveItem {
    const { projectId, conversation } = this.shown;
    return { projectId, conversation, epoch: this.epochOf(projectId) };
  }

  /** An earlier session of the shown conversation; null when there is none on disk. */
  readSession(sessionId: string, part: SessionPart): Promise<ConversationSession | null> {
    return this.slot.readSession(this.store.get(), sessionId, part);
  }

  /** Puts a conversation into the store, without saving it. */
  showConversation(conversation: Conversation): void {
    this.store.set(this.slot.showing(this.store.get(), conversation));
  }

  scheduleConversation(item: ConversationSaveItem = this.captureConversation()): void {
    if (this.queue(item)) this.debounce.schedule();
  }

  /** Completes when the conversation is on disk; one that is there unchanged is not written. */
  async flushConversation(item: ConversationSaveItem = this.captureConversation()): Promise<void> {
    if (this.queue(item)) await this.drainNow(item.projectId);
  }

  async persistConversationNow(
    item: ConversationSaveItem = this.captureConversation(),
  ): Promise<void> {
    if (this.queue(item, "even when unchanged")) await this.drainNow(item.projectId);
  }

  /** Records what was just loaded, so that it is not written back. */
  acceptLoadedConversation(item: ConversationSaveItem): void {
    const mayChange = this.running !== null || this.pending.has(item.projectId);
    if (!mayChange) this.baseline = item;
    else this.forgetBaseline(item.projectId);
  }

  /** Writes a conversation in place of the present one; older saves of it are void. */
  async replaceConversation(item: ConversationSaveItem): Promise<void> {
    const { projectId } = item;
    const epoch = this.nextEpoch(projectId);
    this.beingReplaced.add(projectId);
    this.debounce.cancel();
    this.pending.set(projectId, { ...item, epoch });
    this.report(item, "unsaved");
    try {
      await this.running?.catch(() => {});
      await this.drain();
    } finally {
      this.beingReplaced.delete(projectId);
    }
  }

  abandonConversation({ projectId }: Pick<ConversationSaveItem, "projectId">): void {
    this.nextEpoch(projectId);
    this.pending.delete(projectId);
    this.forgetBaseline(projectId);
    this.debounce.cancel();
  }

  /** Puts back a conversation whose replacement failed; the next save writes it. */
  restoreConversation(item: ConversationSaveItem): void {
    const epoch = this.nextEpoch(item.projectId);
    this.pending.set(item.projectId, { ...item, epoch });
    this.forgetBaseline(item.projectId);
    this.debounce.cancel();
  }

  private queue(item: ConversationSaveItem, unchanged?: "even when unchanged"): boolean {
    const { projectId } = item;
    const { shown } = this;
    if (this.isStale(item)) return false;
    if (shown.isUnreadable && shown.projectId === projectId) return false;
    if (this.beingReplaced.has(projectId) && !item.writeOptions) return false;
    if (this.beingWritten && isSame(this.beingWritten, item)) return true;

    const isOnDisk = this.baseline !== null && isSame(this.baseline, item);
    if (unchanged || !isOnDisk || this.pending.has(projectId)) {
      this.pending.set(projectId, item);
      this.report(item, "unsaved");
    }
    return true;
  }

  /** A drain that runs already may have begun without what is pending now. */
  private async drainNow(projectId: string | null): Promise<void> {
    this.debounce.cancel();
    const earlier = this.running;
    await this.drain();
    if (earlier !== null && this.pending.has(projectId)) await this.drain();
  }

  private drain(): Promise<void> {
    if (this.running !== null) return this.running;
    if (this.pending.size === 0) return Promise.resolve();
    this.debounce.cancel();
    this.running = Promise.resolve()
      .then(() => this.writePending())
      .finally(() => {
        this.running = null;
      });
    return this.running;
  }

  /**
   * Writes what is pending at the beginning. What a reply brings meanwhile waits for the next time:
   * it grows faster than a phone writes, and the drain would not end before the run does.
   */
  private async writePending(): Promise<void> {
    for (const projectId of [...this.pending.keys()]) {
      const item = this.pending.get(projectId);
      this.pending.delete(projectId);
      if (!item || this.isStale(item)) continue;
      this.forgetBaseline(projectId);
      this.beingWritten = item;
      this.report(item, "saving");
      try {
        await this.slot.write(item);
      } catch (failure) {
        this.catchUp(item);
        if (!this.pending.has(projectId) && !this.isStale(item)) this.pending.set(projectId, item);
        this.report(item, "error", toAppError(failure));
        throw failure;
      } finally {
        this.beingWritten = null;
      }
      this.confirm(item);
    }
    if (this.pending.size > 0) this.debounce.schedule();
  }

  private confirm(written: ConversationSaveItem): void {
    this.catchUp(written);
    if (this.isStale(written)) return;
    this.baseline = written;
    const isBehind = this.pending.has(written.projectId) || this.hasMovedOn(written);
    this.report(written, isBehind ? "unsaved" : "saved");
  }

  /** Queues the changes made during the write. */
  private catchUp(written: ConversationSaveItem): void {
    if (this.beingReplaced.has(written.projectId) || !this.hasMovedOn(written)) return;
    const shown = this.captureConversation();
    if (shown.conversation.selectedModelId !== written.conversation.selectedModelId) return;
    this.pending.set(written.projectId, shown);
  }

  private hasMovedOn(written: ConversationSaveItem): boolean {
    const { projectId, conversation } = this.shown;
    return projectId === written.projectId && conversation !== written.conversation;
  }

  private report(
    { projectId }: ConversationSaveItem,
    conversationSaveState: "unsaved" | "saving" | "saved" | "error",
    error: AppError | null = null,
  ): void {
    if (this.shown.projectId !== projectId) return;
    const state = this.store.get();
    const { saveStateField, saveErrorField } = this.slot;
    const { lastError } = state;
    const isOver = lastError !== null && lastError === state[saveErrorField];
    this.store.set({
      [saveStateField]: conversationSaveState,
      [saveErrorField]: error,
      lastError: error ?? (isOver ? null : lastError),
    });
  }

  private isStale({ projectId, epoch }: ConversationSaveItem): boolean {
    return epoch !== undefined && epoch !== this.epochOf(projectId);
  }

  private epochOf(projectId: string | null): number {
    return this.epochs.get(projectId) ?? 0;
  }

  private nextEpoch(projectId: string | null): number {
    const epoch = this.epochOf(projectId) + 1;
    this.epochs.set(projectId, epoch);
    return epoch;
  }

  private forgetBaseline(projectId: string | null): void {
    if (this.baseline?.projectId === projectId) this.baseline = null;
  }
}

function isSame(one: ConversationSaveItem, other: ConversationSaveItem): boolean {
  return one.projectId === other.projectId && one.conversation === other.conversation;
}
