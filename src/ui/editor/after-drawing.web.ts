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
    requestAnimationFrame(() => setTimeout(this.settle));
  }

  readonly settle = (): void => {
    if (!this.isDue) return;
    this.isDue = false;
    this.deed();
  };
}
