import { isBlocked } from "@/application/busy-flags";
import type { StoreAccess } from "@/application/state";

const IDLE_DELAY_MS = 10_000;

export interface IndexTimesStorage {
  hasPendingTimes(): boolean;
  /** Makes the next `refreshTimes` short. The author may go on writing meanwhile. */
  prepareTimes(): Promise<void>;
  refreshTimes(): Promise<void>;
}

/**
 * Writes the times of saved documents into their novels' indexes. Writing an index blocks typing, so
 * it is debounced until the author is idle. It also gives the novel a new revision: whoever is about
 * to rely on the revision, or to read the index from disk, flushes first.
 */
export class IndexTimesPersistence {
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly store: StoreAccess,
    private readonly storage: IndexTimesStorage,
  ) {}

  get isPending(): boolean {
    return this.storage.hasPendingTimes();
  }

  schedule(): void {
    clearTimeout(this.timer);
    const timer = setTimeout(() => void this.flushWhenIdle(timer), IDLE_DELAY_MS);
    this.timer = timer;
  }

  /** Never fails: a time that lags behind does no harm. */
  flush(): Promise<void> {
    clearTimeout(this.timer);
    return this.storage.refreshTimes();
  }

  /** For callers outside the gate: a change that is under way may already hold the revision. */
  async flushUnlessBusy(): Promise<void> {
    if (!this.isPending) return;
    if (isBlocked(this.store.get(), "work-change")) this.schedule();
    else await this.flush();
  }

  private async flushWhenIdle(timer: typeof this.timer): Promise<void> {
    await this.storage.prepareTimes().catch(() => {}); // the write then takes longer, or fails itself
    if (this.timer === timer) await this.flushUnlessBusy(); // or else the author has typed again
  }
}
