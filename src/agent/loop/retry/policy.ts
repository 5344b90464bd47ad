import { onAbort } from "@/agent/transport/http/abort";

export interface RetryPolicy {
  /** The waits before the second, third… attempt of a turn. Without any, nothing is retried. */
  readonly delaysMs?: readonly number[];
  readonly random?: () => number;
  readonly sleep?: (delayMs: number, signal?: AbortSignal) => Promise<void>;
  readonly now?: () => number;
}

const DEFAULT_AGENT_TURN_RETRY_DELAYS_MS = [2000, 5000, 10_000, 20_000, 30_000] as const;

export function resolveRetryPolicy({
  delaysMs = DEFAULT_AGENT_TURN_RETRY_DELAYS_MS,
  random = Math.random,
  sleep = sleepForAgentTurnRetry,
  now = Date.now,
}: RetryPolicy = {}): Required<RetryPolicy> {
  return { delaysMs, random, sleep, now };
}

/** Between 80 % and 120 % of the delay, so that clients that failed together don't retry together. */
export function jitterAgentTurnRetryDelay(delayMs: number, random = Math.random): number {
  const base = Number.isFinite(delayMs) ? Math.max(0, Math.round(delayMs)) : 0;
  const drawn = random();
  const share = Number.isFinite(drawn) ? Math.min(1, Math.max(0, drawn)) : 0.5;
  return Math.round(base * (0.8 + 0.4 * share));
}

export function sleepForAgentTurnRetry(delayMs: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const wake = () => {
      stopListening();
      resolve();
    };
    const timer = setTimeout(wake, Math.max(0, delayMs));
    const stopListening = onAbort(signal, () => {
      clearTimeout(timer);
      reject(retryAbortError());
    });
  });
}

export function retryAbortError(): Error {
  return Object.assign(new Error("Agent turn retry was aborted."), { name: "AbortError" });
}
