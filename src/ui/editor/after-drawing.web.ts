/** Whatever else an author does, or the end of the page: what was put off happens before it. */
const INTERRUPTIONS = [
  "keydown",
  "pointerdown",
  "focusout",
  "compositionstart",
  "beforeunload",
  "visibilitychange",
  "pagehide",
] as const;

const LONGEST_WAIT_MS = 20;

/** Puts a deed off until the browser has drawn, but never beyond the next thing that happens. */
export class AfterDrawing {
  isDue = false;

  constructor(private readonly deed: () => void) {}

  /** Gives back what ends the watch. */
  watch(): () => void {
    for (const event of INTERRUPTIONS) window.addEventListener(event, this.settle, true);
    return () => {
      this.settle();
      for (const event of INTERRUPTIONS) window.removeEventListener(event, this.settle, true);
    };
  }

  due(): void {
    if (this.isDue) return;
    this.isDue = true;
    requestAnimationFrame(() => whenIdle(this.settle));
  }

  readonly settle = (): void => {
    if (!this.isDue) return;
    this.isDue = false;
    this.deed();
  };
}

/** A timer would go ahead of what else waits behind a frame. Safari has nothing better. */
function whenIdle(deed: () => void): void {
  if ("requestIdleCallback" in window) requestIdleCallback(deed, { timeout: LONGEST_WAIT_MS });
  else setTimeout(deed);
}
