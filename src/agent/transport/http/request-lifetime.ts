import type { StreamOptions } from "@/agent/transport/stream/model-api";
import { failIfAborted, onAbort, waitForMobileAbort } from "./abort";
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
  /** Expires it if its time has come: timers are late, or stand still, in the background. */
  check(): void;
  clear(): void;
}

export function mobileRequestLifetime(
  options: Pick<StreamOptions, "signal" | "timeoutMs">,
  timeouts: RequestTimeouts = {},
): RequestLifetime {
  const {
    firstContentTimeoutMs = MOBILE_FIRST_CONTENT_TIMEOUT_MS,
    idleTimeoutMs = MOBILE_IDLE_TIMEOUT_MS,
  } = timeouts;
  const controller = new AbortController();
  const { signal } = controller;
  let timeoutMessage: string | undefined;
  let hasContent = false;

  const expireWith = (text: string) => () => {
    timeoutMessage ??= text;
    controller.abort();
  };
  const expireIdle = expireWith(failureTexts.idleTimeout(idleTimeoutMs));
  const stopListening = onAbort(options.signal, () => controller.abort());
  let phase = deadline(
    firstContentTimeoutMs,
    expireWith(failureTexts.firstContentTimeout(firstContentTimeoutMs)),
  );
  const overall = deadline(options.timeoutMs ?? 0, expireWith(failureTexts.overallTimeout));

  function check(): void {
    overall.check();
    phase.check();
    failIfAborted(signal);
  }

  function restartIdleWindow(): void {
    phase.clear();
    phase = deadline(idleTimeoutMs, expireIdle);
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
      phase.clear();
      overall.clear();
      stopListening();
    },
  };
}

const NEVER: Deadline = { check() {}, clear() {} };

function deadline(windowMs: number, expire: () => void): Deadline {
  if (!Number.isFinite(windowMs) || windowMs <= 0) return NEVER;
  const dueAt = Date.now() + windowMs;
  const timer = setTimeout(expire, windowMs);
  return {
    check() {
      if (Date.now() >= dueAt) expire();
    },
    clear: () => clearTimeout(timer),
  };
}
