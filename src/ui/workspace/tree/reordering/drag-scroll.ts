import { createContext } from "react";
import type { View } from "react-native";

/** The edge zone in which a drag auto-scrolls, and the distance per step. */
const EDGE = 48;
const STEP = 12;

interface ScrollWatcher {
  readonly onScroll: () => void;
  /** The height of the area or of its content changed. */
  readonly onResize: () => void;
}

interface ScrollArea {
  scrollTo(offset: number): void;
  /** The area's position in the window. */
  measure(): Promise<{ readonly y: number; readonly height: number }>;
  /** A view's offset from the top of the content, independent of scrolling. */
  topInContent(view: View): Promise<number>;
  setDragging(dragging: boolean): void;
}

/**
 * Controls the scroll area around a tree: reports the visible range, and auto-scrolls while a row
 * is dragged at its top or bottom edge.
 */
export class DragScrollController {
  private readonly area: ScrollArea;
  private readonly watchers = new Set<ScrollWatcher>();
  private content = 0;
  /** The upper edge in the window; null until it is known for the present drag. */
  private top: number | null = null;
  offset = 0;
  height = 0;
  /** False until the first scroll; `offset` is meaningless before. */
  hasScrolled = false;

  constructor(area: ScrollArea) {
    this.area = area;
  }

  /** Starts a drag and disables manual scrolling until `end`. Returns the current offset. */
  begin(): number {
    this.area.setDragging(true);
    this.top = null;
    void this.area.measure().then(({ y, height }) => {
      if (height <= 0) return;
      this.top = y;
      this.height = height;
    });
    return this.offset;
  }

  /** Scrolls one step if the finger is at an edge, and returns the new offset. */
  step(pageY: number): number {
    if (this.top === null) return this.offset;
    const isAbove = pageY < this.top + EDGE;
    const isBelow = pageY > this.top + this.height - EDGE;
    const wanted = this.offset + (isAbove ? -STEP : isBelow ? STEP : 0);
    const offset = Math.max(0, Math.min(wanted, this.content - this.height));
    if (offset !== this.offset) this.jumpTo(offset);
    return offset;
  }

  end(): void {
    this.area.setDragging(false);
  }

  /** Notifies the watchers at once, as the area's scroll event comes a frame later. */
  jumpTo(offset: number): void {
    this.area.scrollTo(offset);
    this.onScroll(offset);
  }

  watch(watcher: ScrollWatcher): () => void {
    this.watchers.add(watcher);
    return () => this.watchers.delete(watcher);
  }

  topInContent(view: View): Promise<number> {
    return this.area.topInContent(view);
  }

  readonly onScroll = (offset: number) => {
    this.offset = offset;
    this.hasScrolled = true;
    for (const { onScroll } of this.watchers) onScroll();
  };

  readonly onHeight = (height: number) => {
    this.height = height;
    for (const { onResize } of this.watchers) onResize();
  };

  readonly onContent = (height: number) => {
    this.content = height;
    for (const { onResize } of this.watchers) onResize();
  };
}

/** Null outside a scroll area, where rows can be dragged but nothing auto-scrolls. */
export const DragScrollContext = createContext<DragScrollController | null>(null);
