/*
 * Runs `RowDrag` together with a real `DragScrollController`, whose view functions are replaced by
 * fixed answers. `pickUpRow` starts a drag and returns getters for what was last drawn and whether
 * scrolling is blocked. The tests then move the finger, advance fake time and end the drag.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DragScrollController } from "./drag-scroll";
import { type DrawnDrag, RowDrag } from "./row-drag";

// Must come before `begin` starts its interval, or advancing the time would not tick it.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A list of 100 rows, scrolled to 100, in an area that begins at 50 and is 600 high. */
function pickUpRow(place: number, pageY: number) {
  // Reassigned by the callbacks, so the helper returns functions that read it; a returned value
  // would stay as it was at the pick-up.
  let drawn: DrawnDrag | null = null;
  let dragging = false;
  const dropped = vi.fn();
  const scroll = new DragScrollController({
    scrollTo: () => {},
    measure: async () => ({ y: 50, height: 600 }),
    topInContent: async () => 0,
    setDragging: (now) => {
      dragging = now;
    },
  });
  scroll.onHeight(600);
  scroll.onContent(4400);
  scroll.onScroll(100);
  const drag = new RowDrag((next) => {
    drawn = next;
  });
  const siblings = Array.from({ length: 100 }, (_, n) => ({
    id: `${n}`,
    nodeType: "document" as const,
    label: `${n}`,
    projectId: "novel",
    workspaceType: "long" as const,
    children: [],
  }));
  const order = { siblings, place };
  drag.begin({ rowId: `${place}`, order, pageY, scroll, onDrop: dropped });
  return { drag, scroll, dropped, drawn: () => drawn, isDragging: () => dragging };
}

test("a hand that rests at the edge scrolls the list until its end, and the row keeps pace", async () => {
  const { drag, scroll, drawn, dropped, isDragging } = pickUpRow(5, 270);
  drag.follow(70);
  expect(scroll.offset).toBe(100); // where the area stands is not known yet
  // One tick, and the async advance also lets the promise of `measure` settle. The list scrolls
  // from 100 to 88, so the shift is 70 - 270 + 88 - 100 = -212.
  await vi.advanceTimersByTimeAsync(40);
  expect([scroll.offset, drawn()?.shift]).toEqual([88, -212]);
  // Time for 25 ticks. At offset 0 the shift is 70 - 270 + 0 - 100 = -300. With 4400 / 100 = 44
  // for a row, that is more than the five rows above row 5, so the place stops at 0.
  await vi.advanceTimersByTimeAsync(1000);
  expect([scroll.offset, drawn()?.shift, drawn()?.to]).toEqual([0, -300, 0]);

  drag.drop();
  expect(dropped.mock.calls).toEqual([[0]]);
  expect([drawn(), isDragging(), vi.getTimerCount()]).toEqual([null, false, 0]);
});

test("a drag that is taken away moves nothing and lets the author scroll again", () => {
  const { drag, dropped, drawn, isDragging } = pickUpRow(5, 270);
  expect(isDragging()).toBe(true);
  drag.follow(400);
  drag.cancel();
  // The release may still arrive after a cancel; by then no row is held, so `onDrop` isn't called.
  drag.drop();
  expect(dropped).not.toHaveBeenCalled();
  expect([drawn(), isDragging(), vi.getTimerCount()]).toEqual([null, false, 0]);
});
