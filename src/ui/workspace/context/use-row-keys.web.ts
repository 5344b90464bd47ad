/*
 * Listens for key presses on the list element and lets walkByKey act on the row that has the
 * focus. One listener on the list serves all rows, as key events bubble up to it.
 */
import { type RefObject, useEffect } from "react";
import type { View } from "react-native";
import { walkByKey } from "@/ui/workspace/tree/walk-by-key";

export function useRowKeys(listRef: RefObject<View | null>, rowIdPrefix: string): void {
  useEffect(() => {
    const list: unknown = listRef.current;
    // Skips an unset ref and narrows the View to the DOM element it is on the web.
    if (!(list instanceof HTMLElement)) return;
    const onKeyDown = (event: KeyboardEvent) => {
      const row = event.target;
      if (row instanceof HTMLElement && walkByKey(list, row, event.key, rowIdPrefix)) {
        event.preventDefault(); // or the sheet scrolls as well
      }
    };
    list.addEventListener("keydown", onKeyDown);
    return () => list.removeEventListener("keydown", onKeyDown);
  }, [listRef, rowIdPrefix]);
}
