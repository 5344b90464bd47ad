/** The soft keyboard's frame on the screen. */
export interface KeyboardFrame {
  readonly screenY: number;
  readonly height: number;
}

export interface KeyboardEventTime {
  readonly timestamp: number;
  readonly height: number;
}

export interface KeyboardDevice {
  readonly metrics: () => KeyboardFrame | undefined;
  readonly isVisible: () => boolean;
  readonly screenHeight: () => number;
  readonly now: () => number;
}

/**
 * Tracks the keyboard's top edge from the events of the keyboard library and of React Native.
 *
 * Events come duplicated, late and out of order, so any show event older than the last hide is
 * ignored.
 */
export class KeyboardTop {
  /**
   * Negative infinity lets the first event through, whatever its timestamp.
   */
  private lastEventAt = Number.NEGATIVE_INFINITY;
  private lastHideAt = Number.NEGATIVE_INFINITY;
  /**
   * Null means that no height is remembered, so the next valid show event counts as a change.
   */
  private lastHeight: number | null = null;
  private lastFrame: KeyboardFrame | undefined;

  constructor(
    private readonly device: KeyboardDevice,
    private readonly setTop: (top: number | null) => void,
  ) {
    this.lastFrame = device.metrics();
  }

  /** Handles the keyboard library's will-show and did-show events. */
  readonly shown = ({ timestamp, height }: KeyboardEventTime): void => {
    if (!Number.isFinite(timestamp) || !Number.isFinite(height) || height <= 0) return;
    // Equal timestamps pass; only strictly older events are dropped.
    if (timestamp < this.lastEventAt || timestamp < this.lastHideAt) return;
    // Recorded before the duplicate check, so a repeated height still moves the time limit
    // forward.
    this.lastEventAt = timestamp;
    if (height === this.lastHeight) return;
    this.lastHeight = height;

    const screenHeight = this.device.screenHeight();
    const frame = this.device.metrics() ?? this.lastFrame;
    // The frame is trusted if either its distance to the screen's bottom or its own height is
    // within 1 of the event's height. With a screen of 800, a frame at 476 fits an event height of
    // 324.
    const agrees =
      hasTop(frame) &&
      (Math.abs(screenHeight - frame.screenY - height) < 1 || Math.abs(frame.height - height) < 1);
    this.setTop(agrees ? frame.screenY : Math.max(0, screenHeight - height));
  };

  /** Handles the keyboard library's did-hide event. */
  readonly hidden = ({ timestamp }: KeyboardEventTime): void => {
    // A hide event does not count while the device still reports a visible keyboard.
    if (timestamp < this.lastEventAt || this.device.isVisible()) return;
    this.lastEventAt = timestamp;
    this.systemHid();
  };

  readonly systemShowed = (frame: KeyboardFrame): void => {
    // The negated comparison also rejects a height of NaN.
    if (!hasTop(frame) || !(frame.height > 0)) return;
    this.lastFrame = frame;
    this.setTop(frame.screenY);
  };

  readonly systemHid = (): void => {
    // This is compared with event timestamps later, so the device's clock must use the same time
    // base as the events.
    this.lastHideAt = this.device.now();
    this.lastHeight = null;
    this.lastFrame = undefined;
    this.setTop(null);
  };

  readonly appReturned = (): void => {
    // Forgetting the height lets the next show event through even if the keyboard is as tall as
    // before.
    this.lastHeight = null;
    const frame = this.device.metrics();
    if (hasTop(frame)) this.applyFrame(frame);
    else this.systemHid();
  };

  readonly screenChanged = (screenHeight: number): void => {
    const frame = this.device.metrics();
    // Without a usable frame the last known height is measured from the new screen height; with
    // neither, the top stays unchanged.
    if (hasTop(frame)) this.applyFrame(frame);
    else if (this.lastHeight !== null) this.setTop(Math.max(0, screenHeight - this.lastHeight));
  };

  private applyFrame(frame: KeyboardFrame): void {
    this.lastFrame = frame;
    this.setTop(frame.screenY);
  }
}

function hasTop(frame: KeyboardFrame | undefined): frame is KeyboardFrame {
  return frame !== undefined && Number.isFinite(frame.screenY) && frame.screenY >= 0;
}
