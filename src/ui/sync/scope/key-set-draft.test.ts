/*
 * Tests the timing of KeySetDraft against a fake store whose commit takes a second. Fake timers
 * drive both the debounce and that commit, so a test can act before, during and after a save
 * without real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { KeySetDraft } from "./key-set-draft";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Each save takes a second. */
function setUp(failure?: Error) {
  // The fake store and its log in one object: current() reads stored, and commit replaces it only
  // on success.
  const seen = { stored: ["a"] as readonly string[], saves: 0, failures: [] as string[] };
  const draft = new KeySetDraft({
    current: () => seen.stored,
    async commit(keys) {
      seen.saves += 1;
      await new Promise((resolve) => setTimeout(resolve, 1000));
      if (failure) throw failure;
      seen.stored = keys;
    },
    failed: (message) => seen.failures.push(message),
  });
  return { draft, seen };
}

test("quick changes are saved once, after the last of them", async () => {
  const { draft, seen } = setUp();
  for (const key of "bcd") {
    draft.setKeys([key], true);
    // One millisecond short of the 300 ms delay, so each change restarts the timer. After three
    // rounds 897 ms have passed without a save.
    await vi.advanceTimersByTimeAsync(299);
  }
  expect(seen.saves).toBe(0);
  await vi.runAllTimersAsync();
  expect(seen).toMatchObject({ saves: 1, stored: ["a", "b", "c", "d"] });
  expect(draft.state.getState()).toEqual({ draft: null, saving: false });
});

test("a change that is taken back sends nothing", async () => {
  const { draft, seen } = setUp();
  draft.setKeys(["a"], false);
  draft.setKeys(["a"], true);
  await vi.runAllTimersAsync();
  expect(seen.saves).toBe(0);
  expect(draft.state.getState().draft).toBeNull();
});

test("a change that is taken back during its save is saved after it", async () => {
  const { draft, seen } = setUp();
  draft.setKeys(["b"], true);
  // Runs up to the commit's wait before returning, so the next change arrives while saving is
  // true.
  void draft.save();
  draft.setKeys(["b"], false);
  await draft.save(); // as when the screen closes
  // The second save() returned at once because one was in flight. The newer draft is saved by the
  // timer that the first save sets when it ends.
  expect(seen.saves).toBe(1);
  await vi.runAllTimersAsync();
  expect(seen).toMatchObject({ saves: 2, stored: ["a"] });
});

test("a failed save is reported, and drops newer changes too", async () => {
  const { draft, seen } = setUp(new Error("同步正在进行，请稍候。"));
  draft.setKeys(["b"], true);
  void draft.save();
  draft.setKeys(["c"], true);
  await vi.runAllTimersAsync();
  // "c" was never sent: the failure sets the whole draft to null, and no timer was started for it
  // during the save.
  expect(seen).toEqual({ saves: 1, stored: ["a"], failures: ["同步正在进行，请稍候。"] });
  expect(draft.state.getState()).toEqual({ draft: null, saving: false });
});
