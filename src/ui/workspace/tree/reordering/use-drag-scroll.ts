import { type RefObject, useState } from "react";
import type { ScrollView, View } from "react-native";
import { frameInWindow } from "@/ui/kit/frame-in-window";
import { DragScrollController } from "./drag-scroll";

interface DragScroll {
  /** For `DragScrollContext`, around everything inside the scroll area. */
  readonly controller: DragScrollController;
  /** While it is true, the author must not scroll. */
  readonly dragging: boolean;
  readonly onScroll: (offset: number) => void;
  readonly onHeight: (height: number) => void;
  readonly onContent: (height: number) => void;
}

/** Connects a scroll view and its content view to the trees inside them. */
export function useDragScroll(
  scrollRef: RefObject<ScrollView | null>,
  contentRef: RefObject<View | null>,
): DragScroll {
  const [dragging, setDragging] = useState(false);
  const [controller] = useState(
    () =>
      new DragScrollController({
        setDragging,
        scrollTo: (y) => scrollRef.current?.scrollTo({ y, animated: false }),
        measure: () =>
          new Promise((resolve) => {
            const view = scrollRef.current?.getNativeScrollRef();
            if (view) resolve(frameInWindow(view));
          }),
        topInContent: (view) =>
          new Promise((resolve) => {
            const content = contentRef.current;
            if (content) view.measureLayout(content, (_x, y) => resolve(y));
          }),
      }),
  );
  const { onScroll, onHeight, onContent } = controller;
  return { controller, dragging, onScroll, onHeight, onContent };
}
