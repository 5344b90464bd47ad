import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { WebSearchProviderId } from "@/domain/web-search/providers";
import type { Clock } from "@/platform/platform";
import { createAbortError, type Sleep } from "./cancellation";

const IDLE_AFTER_MS = 60_000;
const PRUNE_FROM_SIZE = 64;

/** Spaces the starts of requests on each key, in the order in which they ask. One for the app. */
export class WebSearchRateLimiter {
  private readonly nextSlot = new Map<string, number>();

  constructor(
    private readonly clock: Pick<Clock, "elapsed">,
    private readonly sleep: Sleep,
  ) {}

  async acquire(key: string, qps: number, signal?: AbortSignal): Promise<void> {
    if (signal?.aborted) throw createAbortError();
    const now = this.clock.elapsed(); // a calendar that is set back would make the wait endless
    this.forgetIdleKeys(now);
    const slot = Math.max(now, this.nextSlot.get(key) ?? now);
    this.nextSlot.set(key, slot + 1000 / qps);
    if (slot > now) await this.sleep(slot - now, signal);
  }

  private forgetIdleKeys(now: number): void {
    if (this.nextSlot.size < PRUNE_FROM_SIZE) return;
    for (const [key, slot] of this.nextSlot) {
      if (slot < now - IDLE_AFTER_MS) this.nextSlot.delete(key);
    }
  }
}

/** Holds a digest of the API key, since the limiter outlives the run. */
export function webSearchLimiterKey(
  providerId: WebSearchProviderId,
  apiKey: string,
  kind: "search" | "fetch",
): string {
  const key = `${providerId}:${sha256Hex(utf8Encode(apiKey)).slice(0, 16)}`;
  return kind === "fetch" ? `${key}:fetch` : key;
}
