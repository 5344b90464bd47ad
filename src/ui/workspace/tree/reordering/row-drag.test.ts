/*
 * Runs RowDrag with a real DragScrollController over a stubbed scroll area, and checks the row's
 * shift, its target position and the clean-up afterwards. Fake timers drive the auto-scroll, so
 * the number of steps is exact.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DragScrollController } from "./drag-scroll";
import { type DragState, RowDrag } from "./row-drag";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A list of 100 rows, scrolled to 100, in an area that begins at 50 and is 600 high. */
function startDrag(index: number, pageY: number) {
  // The state that RowDrag reported last.
  let state: DragState | null = null;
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
  // With these heights the offset can go up to 4400 - 600 = 3800.
  scroll.onHeight(600);
  scroll.onContent(4400);
  scroll.onScroll(100);
  const drag = new RowDrag((next) => {
    state = next;
  });
  const siblings = Array.from({ length: 100 }, (_, n) => ({
    id: `${n}`,
    nodeType: "document" as const,
    label: `${n}`,
    projectId: "novel",
    workspaceType: "long" as const,
    children: [],
  }));
  const order = { siblings, index };
  drag.begin({ rowId: `${index}`, order, pageY, scroll, onDrop: dropped });
  return { drag, scroll, dropped, state: () => state, isDragging: () => dragging };
}

test("dragging at the edge auto-scrolls to the end of the list, and the row follows", async () => {
  const { drag, scroll, state, dropped, isDragging } = startDrag(5, 270);
  // The upper edge zone ends at 50 + 48 = 98, so a finger at 70 is inside it.
  drag.follow(70);
  expect(scroll.offset).toBe(100); // the area has not been measured yet
  await vi.advanceTimersByTimeAsync(40);
  // One step of 12 has been made: 100 - 12 = 88. The shift adds the finger's way and the scrolled
  // distance: (70 - 270) + (88 - 100) = -212.
  expect([scroll.offset, state()?.shift]).toEqual([88, -212]);
  await vi.advanceTimersByTimeAsync(1000);
  // The step from 4 would give -8 and is clamped to 0, so the shift ends at -200 - 100 = -300.
  expect([scroll.offset, state()?.shift, state()?.to]).toEqual([0, -300, 0]);

  drag.drop();
  expect(dropped.mock.calls).toEqual([[0]]);
  // A timer count of 0 proves that the auto-scroll has stopped.
  expect([state(), isDragging(), vi.getTimerCount()]).toEqual([null, false, 0]);
});

test("a cancelled drag moves nothing and lets the author scroll again", () => {
  const { drag, dropped, state, isDragging } = startDrag(5, 270);
  expect(isDragging()).toBe(true);
  drag.follow(400);
  drag.cancel();
  // A drop after the cancel must find no drag left to finish.
  drag.drop();
  expect(dropped).not.toHaveBeenCalled();
  expect([state(), isDragging(), vi.getTimerCount()]).toEqual([null, false, 0]);
});
