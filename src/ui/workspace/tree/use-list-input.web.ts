import { type RefObject, useEffect, useRef } from "react";
import type { View, ViewProps } from "react-native";
import { ROW_ID_PREFIX } from "./node";
import type { RowDrag } from "./reordering/row-drag";
import type { MoveRow } from "./use-list-input";
import { ARROW_STEPS, walkByKey } from "./walk-by-key";

/** Pointer and keyboard input in a browser, where page scrolling would cancel a touch drag. */
export function useListInput(
  listRef: RefObject<View | null>,
  drag: RowDrag,
  moveRow: MoveRow,
): ViewProps {
  useEffect(() => {
    const list: unknown = listRef.current;
    if (!(list instanceof HTMLElement)) return;
    const listening = new AbortController();
    const { signal } = listening;

    const preventScrolling = (event: TouchEvent) => {
      if (drag.isActive) event.preventDefault();
    };
    // Must be registered before the touch starts, or it can't prevent scrolling.
    list.addEventListener("touchmove", preventScrolling, { passive: false, signal });
    window.addEventListener("pointermove", ({ clientY }) => drag.follow(clientY), { signal });
    window.addEventListener("pointerup", () => drag.drop(), { signal });
    window.addEventListener("pointercancel", () => drag.cancel(), { signal });
    window.addEventListener("blur", () => drag.cancel(), { signal });
    return () => listening.abort();
  }, [listRef, drag]);

  // A row is disabled while its move is saved, which blurs it; refocus it afterwards.
  const movedRow = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!movedRow.current || movedRow.current.matches(":disabled")) return;
    if (document.activeElement === document.body) movedRow.current.focus();
    movedRow.current = null;
  });

  useEffect(() => {
    const list: unknown = listRef.current;
    if (!(list instanceof HTMLElement)) return;
    const onKeyDown = (event: KeyboardEvent) => {
      const row = event.target;
      if (!(row instanceof HTMLElement) || !isRow(row)) return;
      const step = ARROW_STEPS[event.key];
      if (event.altKey && step) {
        movedRow.current = row;
        moveRow(row.id, step);
      } else if (event.altKey || !walkByKey(list, row, event.key, ROW_ID_PREFIX)) {
        return;
      }
      event.preventDefault(); // or the page scrolls as well
    };
    list.addEventListener("keydown", onKeyDown);
    return () => list.removeEventListener("keydown", onKeyDown);
  }, [listRef, moveRow]);

  return {};
}

function isRow(element: HTMLElement): boolean {
  return element.dataset.testid?.startsWith(ROW_ID_PREFIX) ?? false;
}
