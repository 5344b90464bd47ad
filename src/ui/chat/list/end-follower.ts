/** A scroll that comes to rest this close to the end follows it again. */
const FOLLOW_DISTANCE = 72;
const FLING_VELOCITY = 0.1;
/** Android reports no momentum for a fling against the end of the list. */
const MOMENTUM_WAIT_MS = 200;
/** The rows that a jump brings into view are measured only afterwards, which moves the end. */
const MEASURING_MS = 300;

/** Keeps a list at its end while a reply grows, until the author scrolls away. */
export class EndFollower {
  private following = true;
  private running = false;
  private loaded = false;
  private interaction: "idle" | "touch" | "drag" | "momentum" = "idle";
  private measuringUntil = 0;
  private frame: number | null = null;
  private momentumTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly scrollToEnd: () => void;

  constructor(scrollToEnd: () => void) {
    this.scrollToEnd = scrollToEnd;
  }

  /** Goes to the end and follows it, wherever the author was. */
  follow(): void {
    this.following = true;
    this.jumpAndStay();
  }

  setRunning(running: boolean): void {
    const hasEnded = this.running && !running;
    this.running = running;
    if (hasEnded) this.jumpAndStay();
  }

  onLoad(): void {
    this.loaded = true;
    this.jumpAndStay();
  }

  /** The rows have received details that are loaded after their messages, and grow by them. */
  onDetailsLoaded(): void {
    this.jumpAndStay();
  }

  /** Outside a run the content grows because the author opened something, which must stay in view. */
  onContentResize(): void {
    if (this.running || Date.now() < this.measuringUntil) this.jump();
  }

  /**
   * The keyboard or a taller composer took some of the list's height. Or the list is shown again in
   * a browser, where its rows had no height while another screen covered it.
   */
  onViewportResize(): void {
    this.jumpAndStay();
  }

  onTouchStart(): void {
    this.cancel();
    this.interaction = "touch";
  }

  onTouchEnd(): void {
    if (this.interaction === "touch") this.interaction = "idle";
  }

  onScrollBegin(kind: "drag" | "momentum"): void {
    this.cancel();
    this.interaction = kind;
    this.following = false;
  }

  onDragEnd(distanceFromEnd: number, velocity: number): void {
    if (Math.abs(velocity) <= FLING_VELOCITY) this.settle(distanceFromEnd);
    else this.momentumTimer = setTimeout(() => this.settle(distanceFromEnd), MOMENTUM_WAIT_MS);
  }

  /** The list has come to rest after the author scrolled it. */
  settle(distanceFromEnd: number): void {
    this.interaction = "idle";
    this.following = Number.isFinite(distanceFromEnd) && distanceFromEnd <= FOLLOW_DISTANCE;
  }

  /** Drops whatever was scheduled. */
  cancel(): void {
    if (this.frame !== null) cancelAnimationFrame(this.frame);
    clearTimeout(this.momentumTimer);
    this.frame = null;
    this.measuringUntil = 0;
  }

  private jumpAndStay(): void {
    this.measuringUntil = Date.now() + MEASURING_MS;
    this.jump();
  }

  /** In the next frame, when the list has laid out what changed. The first load jumps anyway. */
  private jump(): void {
    if (!this.loaded || this.frame !== null) return;
    this.frame = requestAnimationFrame(() => {
      this.frame = null;
      if (this.following && this.interaction === "idle") this.scrollToEnd();
    });
  }
}
