/** Events before which a pending callback must have run: other input, or the page closing. */
const INTERRUPTIONS = [
  "keydown",
  "pointerdown",
  "focusout",
  "compositionstart",
  "beforeunload",
  "visibilitychange",
  "pagehide",
] as const;

const MAX_WAIT_MS = 20;

/**
 * Defers a callback until after the next paint, or until an interrupting event if that is sooner.
 */
export class AfterPaintCallback {
  isPending = false;

  constructor(private readonly callback: () => void) {}

  /** Starts listening for interruptions; returns the cleanup function. */
  listen(): () => void {
    for (const event of INTERRUPTIONS) window.addEventListener(event, this.flush, true);
    return () => {
      this.flush();
      for (const event of INTERRUPTIONS) window.removeEventListener(event, this.flush, true);
    };
  }

  schedule(): void {
    if (this.isPending) return;
    this.isPending = true;
    requestAnimationFrame(() => whenIdle(this.flush));
  }

  readonly flush = (): void => {
    if (!this.isPending) return;
    this.isPending = false;
    this.callback();
  };
}

/** An idle callback lets queued input go first, unlike a timer. Safari only has the timer. */
function whenIdle(callback: () => void): void {
  if ("requestIdleCallback" in window) requestIdleCallback(callback, { timeout: MAX_WAIT_MS });
  else setTimeout(callback);
}
