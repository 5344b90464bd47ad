import { type RefObject, useEffect } from "react";
import type { FlatList } from "react-native";

/**
 * Lists inside a list draw what is near the view, and measure where they begin whenever they grow.
 * In a browser they take that from the visible edge, and once scrolled they draw the wrong entries:
 * this gives them the edge of the content.
 */
export function useListsInside(list: RefObject<FlatList | null>): void {
  useEffect(() => {
    const scroll: unknown = list.current?.getNativeScrollRef();
    if (!(scroll instanceof HTMLElement) || "getScrollRef" in scroll) return;
    const content = scroll.firstElementChild;
    Object.assign(scroll, { getScrollRef: () => content });
  }, [list]);
}
