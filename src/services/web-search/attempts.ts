import { WebSearchProviderError } from "@/domain/web-search/failures";
import { createAbortError, isAbortLike, mergeAbortSignals, type Sleep } from "./cancellation";
import { MAX_PAUSE_MS, type WebSearchCallContext } from "./post-json";
import type { WebSearchRateLimiter } from "./rate-limiter";

export interface AttemptPolicy {
  readonly limiterKey: string;
  readonly qps: number;
  /** Of one attempt, from the moment at which the limiter lets it start. */
  readonly timeoutMs: number;
  /** One for each retry. */
  readonly retryDelays: readonly number[];
}

interface AttemptRunnerOptions {
  readonly connection: Omit<WebSearchCallContext, "signal">;
  readonly limiter: WebSearchRateLimiter;
  readonly sleep: Sleep;
  /** From 0 up to, but not including, 1. */
  random(): number;
  /** Stops every call. */
  readonly signal: AbortSignal | undefined;
}

const JITTER_MS = 250;

export function createAttemptRunner(options: AttemptRunnerOptions) {
  const { connection, limiter, sleep, random } = options;
  return async function attempt<T>(
    { limiterKey, qps, timeoutMs, retryDelays }: AttemptPolicy,
    operation: (context: WebSearchCallContext) => Promise<T>,
    callSignal?: AbortSignal,
  ): Promise<T> {
    const stop = mergeAbortSignals([options.signal, callSignal]);
    try {
      for (let retry = 0; ; retry++) {
        await limiter.acquire(limiterKey, qps, stop.signal);
        try {
          return await withTimeout(timeoutMs, stop.signal, (signal) =>
            operation({ ...connection, signal }),
          );
        } catch (failure) {
          const delay = retryDelays[retry];
          const isRetryable = failure instanceof WebSearchProviderError && failure.retryable;
          if (!isRetryable || delay === undefined) throw failure;
          const pause = failure.retryAfterMs ?? delay + Math.floor(random() * JITTER_MS);
          await sleep(Math.min(pause, MAX_PAUSE_MS), stop.signal);
        }
      }
    } finally {
      stop.dispose();
    }
  };
}

/** Fails with an abort when the caller stops it, and with a "timeout" when the time is up. */
export async function withTimeout<T>(
  timeoutMs: number,
  stop: AbortSignal | undefined,
  operation: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  if (stop?.aborted) throw createAbortError();
  const timed = mergeAbortSignals([stop], timeoutMs);
  try {
    return await operation(timed.signal);
  } catch (failure) {
    if (stop?.aborted) throw createAbortError();
    if (failure instanceof WebSearchProviderError) throw failure;
    if (timed.timedOut() || isAbortLike(failure)) throw new WebSearchProviderError("timeout", true);
    throw failure;
  } finally {
    timed.dispose();
  }
}
