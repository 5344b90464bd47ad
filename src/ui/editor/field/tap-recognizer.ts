export interface TouchPoint {
  readonly pageX: number;
  readonly pageY: number;
}

const MAX_TAP_DISTANCE = 8;
const MAX_TAP_MS = 350;
const REST_AFTER_SCROLL_MS = 180;

/** Distinguishes a tap on the text from touches that scroll it. */
export class TapRecognizer {
  private candidate: { readonly at: TouchPoint; readonly startedAt: number } | null = null;
  private lastScroll = Number.NEGATIVE_INFINITY;

  armGesture(at: TouchPoint, now: number): void {
    const isAtRest = now - this.lastScroll >= REST_AFTER_SCROLL_MS;
    this.candidate = isAtRest ? { at, startedAt: now } : null;
  }

  noteMovement(to: TouchPoint): void {
    if (!this.candidate) return;
    const { pageX, pageY } = this.candidate.at;
    if (Math.hypot(to.pageX - pageX, to.pageY - pageY) > MAX_TAP_DISTANCE) this.candidate = null;
  }

  /** Whether the touch that ends here was a tap. */
  releaseGesture(at: TouchPoint, now: number): boolean {
    this.noteMovement(at);
    const tap = this.candidate;
    this.candidate = null;
    return tap !== null && now - tap.startedAt <= MAX_TAP_MS;
  }

  noteScroll(now: number): void {
    this.lastScroll = now;
    this.candidate = null;
  }

  cancel(): void {
    this.candidate = null;
  }

  reset(): void {
    this.candidate = null;
    this.lastScroll = Number.NEGATIVE_INFINITY;
  }
}
