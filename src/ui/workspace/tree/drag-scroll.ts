import { createContext } from "react";
import type { View } from "react-native";

/** How near to an edge the finger makes the area scroll, and how far at each step. */
const EDGE = 48;
const STEP = 12;

interface ScrollWatcher {
  readonly onScroll: () => void;
  /** The area or its content has another height. */
  readonly onResize: () => void;
}

interface ScrollArea {
  scrollTo(offset: number): void;
  /** Where the area stands in the window. */
  measure(): Promise<{ readonly y: number; readonly height: number }>;
  /** How far below the top of the content a view lies, wherever that is scrolled to. */
  topInContent(view: View): Promise<number>;
  setDragging(dragging: boolean): void;
}

/**
 * The scroll area around a tree. It tells the tree which part is in view, and scrolls by itself
 * while a row is held at its upper or lower edge.
 */
export class DragScrollController {
  private readonly area: ScrollArea;
  private readonly watchers = new Set<ScrollWatcher>();
  private content = 0;
  /** The upper edge in the window; null until it is known for the present drag. */
  private top: number | null = null;
  offset = 0;
  height = 0;
  /** False until the area has been put at a place or scrolled: its offset says nothing before. */
  isPlaced = false;

  constructor(area: ScrollArea) {
    this.area = area;
  }

  /** The author's own scrolling rests from here on until `end`. */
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

  /** Scrolls on if the finger is at an edge, and gives the offset after that. */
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

  /** The tree learns of it at once: the area's own report comes a frame later. */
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
    this.isPlaced = true;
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

/** Null outside a scroll area: rows can be dragged there too, but nothing scrolls by itself. */
export const DragScrollContext = createContext<DragScrollController | null>(null);
