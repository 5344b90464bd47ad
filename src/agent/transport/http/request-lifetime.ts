import type { StreamOptions } from "@/agent/transport/stream/model-api";
import { onAbort, throwIfAborted, waitForMobileAbort } from "./abort";
import { failureTexts } from "./failure-texts";

export const MOBILE_FIRST_CONTENT_TIMEOUT_MS = 300_000;
const MOBILE_IDLE_TIMEOUT_MS = 300_000;

/** 0 turns a deadline off. */
export interface RequestTimeouts {
  /** From the start of a request until its reply holds something that is not blank. */
  readonly firstContentTimeoutMs?: number | undefined;
  /** From then on, between two chunks of bytes. */
  readonly idleTimeoutMs?: number | undefined;
}

/** Joins the caller's signal and the deadlines. `wait`, `content` and `activity` throw once it is over. */
export interface RequestLifetime {
  readonly signal: AbortSignal;
  /** The text of the first deadline that passed. */
  timeoutMessage(): string | undefined;
  wait<Value>(promise: Value | PromiseLike<Value>): Promise<Value>;
  /** The reply holds content. */
  content(): void;
  /** Bytes have arrived. */
  activity(): void;
  dispose(): void;
}

interface Deadline {
  readonly dueAt: number;
  /** The text of the failure when it passes. */
  readonly failure: string;
  readonly timer?: ReturnType<typeof setTimeout>;
}

export function mobileRequestLifetime(
  options: Pick<StreamOptions, "signal" | "timeoutMs">,
  {
    firstContentTimeoutMs = MOBILE_FIRST_CONTENT_TIMEOUT_MS,
    idleTimeoutMs = MOBILE_IDLE_TIMEOUT_MS,
  }: RequestTimeouts = {},
): RequestLifetime {
  const controller = new AbortController();
  const { signal } = controller;
  const stopListening = onAbort(options.signal, () => controller.abort());
  let timeoutMessage: string | undefined;
  let hasContent = false;
  let phase = deadline(
    firstContentTimeoutMs,
    failureTexts.firstContentTimeout(firstContentTimeoutMs),
  );
  const overall = deadline(options.timeoutMs ?? 0, failureTexts.overallTimeout);

  function deadline(windowMs: number, failure: string): Deadline {
    if (!Number.isFinite(windowMs) || windowMs <= 0) {
      return { dueAt: Number.POSITIVE_INFINITY, failure };
    }
    const timer = setTimeout(expire, windowMs, failure);
    return { dueAt: Date.now() + windowMs, failure, timer };
  }

  function expire(failure: string): void {
    timeoutMessage ??= failure;
    controller.abort();
  }

  /** Timers are late, or stand still, in the background. */
  function check(): void {
    for (const { dueAt, failure } of [overall, phase]) if (Date.now() >= dueAt) expire(failure);
    throwIfAborted(signal);
  }

  function restartIdleWindow(): void {
    clearTimeout(phase.timer);
    phase = deadline(idleTimeoutMs, failureTexts.idleTimeout(idleTimeoutMs));
  }

  return {
    signal,
    timeoutMessage: () => timeoutMessage,
    async wait(promise) {
      const value = await waitForMobileAbort(promise, signal);
      check();
      return value;
    },
    content() {
      if (hasContent) return;
      check();
      hasContent = true;
      restartIdleWindow();
    },
    activity() {
      check();
      if (hasContent) restartIdleWindow();
    },
    dispose() {
      clearTimeout(phase.timer);
      clearTimeout(overall.timer);
      stopListening();
    },
  };
}
