/*
 * Plays sequences of touches, scrolls and growth against a follower on a fake clock, and counts
 * how often it sends the list to its end. Each case in the table starts loaded, running and at
 * rest, with the jumps of the start cleared from the count.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { EndFollower } from "./end-follower";

beforeEach(() => {
  vi.useFakeTimers();
  // Frames become 16 ms timers, so advancing the fake clock draws them as well.
  vi.stubGlobal("requestAnimationFrame", (draw: () => void) => setTimeout(draw, 16));
  vi.stubGlobal("cancelAnimationFrame", clearTimeout);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

type Step = (follower: EndFollower) => void;

/**
 * Lets go of the list `distance` from its end. A velocity above 0.1 makes it a fling, which
 * settles only after a wait.
 */
const dragTo =
  (distance: number, velocity = 0): Step =>
  (follower) => {
    follower.onScrollBegin("drag");
    follower.onDragEnd(distance, velocity);
  };
const glide: Step = (follower) => follower.onScrollBegin("momentum");
const grow: Step = (follower) => follower.onContentResize();
const endRun: Step = (follower) => follower.setRunning(false);
/**
 * Outlasts the 16 ms frame, the 200 ms wait for momentum and the 300 ms of measuring.
 */
const wait: Step = () => vi.advanceTimersByTime(1000);

// The last value tells whether a jump follows. 72 still counts as the end, 73 doesn't.
test.each<[string, Step[], boolean]>([
  ["a growing reply", [grow], true],
  ["a drag that rests 72 from the end", [dragTo(72), grow], true],
  ["a drag that rests farther away", [dragTo(73), grow], false],
  ["the end of a run", [endRun], true],
  ["the end of a run, read from above", [dragTo(500), endRun], false],
  ["a new prompt, sent from above", [dragTo(500), (list) => list.follow()], true],
  ["a finger on the list", [grow, (list) => list.onTouchStart(), grow], false],
  ["a tap", [(list) => list.onTouchStart(), (list) => list.onTouchEnd(), grow], true],
  ["a fling that still glides", [dragTo(10, 2), glide, wait, grow], false],
  ["a fling that ends at the end", [dragTo(500, 2), glide, (list) => list.settle(0), grow], true],
  ["a fling against the end, which never glides", [dragTo(0, 2), wait, grow], true],
])("%s", (_, steps, jumps) => {
  const scrollToEnd = vi.fn();
  const follower = new EndFollower(scrollToEnd);
  follower.onLoad();
  follower.setRunning(true);
  wait(follower);
  scrollToEnd.mockClear();
  for (const step of [...steps, wait]) step(follower);
  expect(scrollToEnd).toHaveBeenCalledTimes(jumps ? 1 : 0);
});

test("a list jumps once it has loaded, and stays when the author opens a detail later", () => {
  const scrollToEnd = vi.fn();
  const follower = new EndFollower(scrollToEnd);
  follower.follow();
  wait(follower);
  expect(scrollToEnd).not.toHaveBeenCalled();
  follower.onLoad();
  // After the first wait the measuring is over and no run is on, so the growth causes no second
  // jump.
  for (const step of [wait, grow, wait]) step(follower);
  expect(scrollToEnd).toHaveBeenCalledOnce();
});
