import { waitForMobileAbort } from "@/agent/transport/http/abort";
import { WebSearchLimitError } from "@/domain/web-search/failures";
import type { WebCallCount } from "@/domain/web-search/results";
import { createAbortError, isAbortLike } from "./cancellation";

/** Limits the distinct calls of one run. A repeat is free, also while the first is in flight. */
export function createCallBudget(callLimit: number) {
  let callIndex = 0;

  /** A failed call stays counted, and leaves the cache. */
  async function counted<T>(
    cache: Map<string, Promise<T>>,
    key: string,
    start: () => Promise<T>,
    signal?: AbortSignal,
  ): Promise<WebCallCount & { readonly value: T }> {
    const shared = cache.get(key);
    if (shared !== undefined) {
      try {
        const value = await (signal ? waitForMobileAbort(shared, signal) : shared);
        return { value, cached: true, callIndex, callLimit };
      } catch (failure) {
        if (signal?.aborted) throw createAbortError();
        if (!isAbortLike(failure)) throw failure;
        // Only the agent that began the request was stopped: this one still wants its answer.
        return counted(cache, key, start, signal);
      }
    }

    // No await until the call is in the cache, or agents side by side could exceed the limit.
    if (callIndex >= callLimit) throw new WebSearchLimitError(callLimit);
    callIndex += 1;
    const count = { cached: false, callIndex, callLimit };
    const call = start().catch((failure) => {
      cache.delete(key);
      throw failure;
    });
    cache.set(key, call);
    return { value: await call, ...count };
  }

  return { counted };
}
