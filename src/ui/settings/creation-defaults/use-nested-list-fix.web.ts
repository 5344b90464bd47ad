import { type RefObject, useEffect } from "react";
import type { FlatList } from "react-native";

/**
 * A nested FlatList measures its offset in the outer list whenever it grows. react-native-web
 * measures from the visible edge, so after scrolling the wrong entries are rendered. This makes it
 * measure from the top of the content.
 */
export function useNestedListFix(list: RefObject<FlatList | null>): void {
  useEffect(() => {
    const scroll: unknown = list.current?.getNativeScrollRef();
    if (!(scroll instanceof HTMLElement) || "getScrollRef" in scroll) return;
    const content = scroll.firstElementChild;
    Object.assign(scroll, { getScrollRef: () => content });
  }, [list]);
}
