// The phone's signals carry no reason, so every stop is reported by the same error.
import { onAbort } from "@/agent/transport/http/abort";

export interface MergedAbortSignal {
  readonly signal: AbortSignal;
  timedOut(): boolean;
  /** Its user calls this when the operation has ended. */
  dispose(): void;
}

/** A signal that aborts with the first of the given ones, or when the time is up. */
export function mergeAbortSignals(
  signals: readonly (AbortSignal | undefined)[],
  timeoutMs?: number,
): MergedAbortSignal {
  const controller = new AbortController();
  let timedOut = false;
  const timeOut = () => {
    timedOut = !controller.signal.aborted;
    controller.abort();
  };
  const timer = timeoutMs === undefined ? undefined : setTimeout(timeOut, timeoutMs);
  const listeners = signals.map((signal) => onAbort(signal, () => controller.abort()));
  return {
    signal: controller.signal,
    timedOut: () => timedOut,
    dispose() {
      clearTimeout(timer);
      for (const stopListening of listeners) stopListening();
    },
  };
}

export function createAbortError(): Error {
  return Object.assign(new Error("Aborted"), { name: "AbortError" });
}

/** By name, since a browser's aborts are of another class. */
export function isAbortLike(failure: unknown): boolean {
  return failure instanceof Error && ["AbortError", "TimeoutError"].includes(failure.name);
}

/** Waits, and fails with an abort as soon as the signal fires. */
export type Sleep = (ms: number, signal?: AbortSignal) => Promise<void>;
