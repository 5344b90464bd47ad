import { onAbort } from "@/agent/transport/http/abort";
import type { Clock } from "@/platform/platform";
import { SummaryFailure, type SummaryFailureKind } from "./summary-failure";

export const SUMMARY_IDLE_TIMEOUT_MS = 180_000;
const SUMMARY_TOTAL_TIMEOUT_MS = 600_000;

/** Ends one step of a summary when the run stops or a deadline passes. The first failure wins. */
export interface SummaryWatchdog {
  /** Aborts with the first failure, and when the step is over. */
  readonly signal: AbortSignal;
  /** An event has arrived, which restarts the idle deadline. Throws when it came too late. */
  recordEvent(): void;
}

/** For diagnostics; filled in while the step runs. */
export interface StreamTiming {
  eventCount: number;
  firstEventMs?: number;
  maxSilenceMs: number;
  elapsedMs: number;
}

export function emptyStreamTiming(): StreamTiming {
  return { eventCount: 0, maxSilenceMs: 0, elapsedMs: 0 };
}

export async function withSummaryWatchdog<Result>(
  runSignal: AbortSignal,
  clock: Clock,
  step: (watchdog: SummaryWatchdog) => Promise<Result>,
  timing = emptyStreamTiming(),
): Promise<Result> {
  const controller = new AbortController();
  const startedAt = clock.elapsed();
  const elapsedMs = () => Math.round(clock.elapsed() - startedAt);
  let lastEventMs = 0;
  let failure: SummaryFailure | undefined;

  function fail(kind: SummaryFailureKind): void {
    failure ??= new SummaryFailure(kind);
    controller.abort();
  }
  const failAsSilent = () => fail(timing.eventCount > 0 ? "idle" : "first-response");

  // Timers are late, or stand still, while the app is in the background: the clock decides.
  function check(): void {
    if (elapsedMs() >= SUMMARY_TOTAL_TIMEOUT_MS) fail("total");
    if (elapsedMs() - lastEventMs >= SUMMARY_IDLE_TIMEOUT_MS) failAsSilent();
    if (failure) throw failure;
  }

  function endSilence(): void {
    timing.elapsedMs = elapsedMs();
    timing.maxSilenceMs = Math.max(timing.maxSilenceMs, timing.elapsedMs - lastEventMs);
    lastEventMs = timing.elapsedMs;
  }

  function recordEvent(): void {
    check();
    endSilence();
    timing.firstEventMs ??= lastEventMs;
    timing.eventCount += 1;
    clearTimeout(idleTimer);
    idleTimer = setTimeout(failAsSilent, SUMMARY_IDLE_TIMEOUT_MS);
  }

  let idleTimer = setTimeout(failAsSilent, SUMMARY_IDLE_TIMEOUT_MS);
  const totalTimer = setTimeout(() => fail("total"), SUMMARY_TOTAL_TIMEOUT_MS);
  const stopListening = onAbort(runSignal, () => fail("cancelled"));
  try {
    check();
    const { signal } = controller;
    const result = await new Promise<Result>((resolve, reject) => {
      onAbort(signal, () => reject(failure));
      step({ signal, recordEvent }).then(resolve, reject);
    });
    check();
    return result;
  } finally {
    endSilence();
    clearTimeout(idleTimer);
    clearTimeout(totalTimer);
    stopListening();
    controller.abort();
  }
}
