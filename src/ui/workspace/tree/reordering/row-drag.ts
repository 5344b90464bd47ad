import { NODE_ROW_HEIGHT, type RowOrder } from "@/ui/workspace/tree/visible-rows";
import type { DragScrollController } from "./drag-scroll";
import { dropIndex } from "./rules";

/** The state of a drag that the tree renders. */
export interface DragState {
  readonly rowId: string;
  readonly siblings: RowOrder["siblings"];
  readonly from: number;
  /** The index at which the row would be dropped now. */
  readonly to: number;
  /** The row's vertical offset from its original position. */
  readonly shift: number;
}

interface DragStart {
  readonly rowId: string;
  readonly order: RowOrder;
  readonly pageY: number;
  readonly scroll: DragScrollController | null;
  readonly onDrop: (to: number) => void;
}

interface ActiveDrag extends DragStart {
  readonly startOffset: number;
  readonly timer: ReturnType<typeof setInterval>;
  /** Where the finger is now. */
  fingerY: number;
  state: DragState;
}

const TICK_MS = 40;

/** The drag of one row, from the long press to the drop. */
export class RowDrag {
  private readonly onChange: (drag: DragState | null) => void;
  private active: ActiveDrag | null = null;

  constructor(onChange: (drag: DragState | null) => void) {
    this.onChange = onChange;
  }

  get isActive(): boolean {
    return this.active !== null;
  }

  begin(row: DragStart): void {
    this.cancel();
    const { index, siblings } = row.order;
    this.active = {
      ...row,
      startOffset: row.scroll?.begin() ?? 0,
      // A finger resting at an edge fires no events, but the list must keep scrolling.
      timer: setInterval(() => this.follow(), TICK_MS),
      fingerY: row.pageY,
      state: { rowId: row.rowId, siblings, from: index, to: index, shift: 0 },
    };
    this.onChange(this.active.state);
  }

  follow(pageY?: number): void {
    const { active } = this;
    if (!active) return;
    active.fingerY = pageY ?? active.fingerY;
    const offset = active.scroll?.step(active.fingerY) ?? 0;
    const shift = active.fingerY - active.pageY + offset - active.startOffset;
    if (shift === active.state.shift) return;
    const { index, siblings } = active.order;
    const to = dropIndex(index, shift / NODE_ROW_HEIGHT, siblings.length);
    active.state = { ...active.state, to, shift };
    this.onChange(active.state);
  }

  drop(): void {
    const { active } = this;
    this.cancel();
    active?.onDrop(active.state.to);
  }

  cancel(): void {
    if (!this.active) return;
    clearInterval(this.active.timer);
    this.active.scroll?.end();
    this.active = null;
    this.onChange(null);
  }
}
