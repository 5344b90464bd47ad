import type { DragScrollController } from "./drag-scroll";
import { landingPlace } from "./reorder-rules";
import { NODE_ROW_HEIGHT, type RowOrder } from "./visible-rows";

/** What is drawn of a drag. */
export interface DrawnDrag {
  readonly rowId: string;
  readonly siblings: RowOrder["siblings"];
  readonly from: number;
  /** Where the row would land now. */
  readonly to: number;
  /** How far the row has been carried from its place. */
  readonly shift: number;
}

interface PickedUpRow {
  readonly rowId: string;
  readonly order: RowOrder;
  readonly pageY: number;
  readonly scroll: DragScrollController | null;
  readonly onDrop: (to: number) => void;
}

interface HeldRow extends PickedUpRow {
  readonly startOffset: number;
  readonly timer: ReturnType<typeof setInterval>;
  /** Where the finger is now. */
  fingerY: number;
  drawn: DrawnDrag;
}

const TICK_MS = 40;

/** One row in the author's hand, from the long press until it is let go. */
export class RowDrag {
  private readonly draw: (drag: DrawnDrag | null) => void;
  private held: HeldRow | null = null;

  constructor(draw: (drag: DrawnDrag | null) => void) {
    this.draw = draw;
  }

  get isActive(): boolean {
    return this.held !== null;
  }

  begin(row: PickedUpRow): void {
    this.cancel();
    const { place, siblings } = row.order;
    this.held = {
      ...row,
      startOffset: row.scroll?.begin() ?? 0,
      // A finger that rests at an edge reports nothing, and the list scrolls on.
      timer: setInterval(() => this.follow(), TICK_MS),
      fingerY: row.pageY,
      drawn: { rowId: row.rowId, siblings, from: place, to: place, shift: 0 },
    };
    this.draw(this.held.drawn);
  }

  follow(pageY?: number): void {
    const { held } = this;
    if (!held) return;
    held.fingerY = pageY ?? held.fingerY;
    const offset = held.scroll?.step(held.fingerY) ?? 0;
    const shift = held.fingerY - held.pageY + offset - held.startOffset;
    if (shift === held.drawn.shift) return;
    const { place, siblings } = held.order;
    const to = landingPlace(place, shift / NODE_ROW_HEIGHT, siblings.length);
    held.drawn = { ...held.drawn, to, shift };
    this.draw(held.drawn);
  }

  drop(): void {
    const { held } = this;
    this.cancel();
    held?.onDrop(held.drawn.to);
  }

  cancel(): void {
    if (!this.held) return;
    clearInterval(this.held.timer);
    this.held.scroll?.end();
    this.held = null;
    this.draw(null);
  }
}
