/*
 * Drives the tracker with a fake device whose frame, visibility and clock the tests change by
 * hand, and records each reported top edge in order. The screen is 800 high unless a rotation
 * passes another height.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { keyboardOverlap } from "./overlap";
import { type KeyboardFrame, KeyboardTop } from "./top-edge";

describe("the keyboard's top edge", () => {
  let metrics: KeyboardFrame | undefined;
  let visible: boolean;
  let now: number;
  let tops: (number | null)[];
  let keyboard: KeyboardTop;
  beforeEach(() => {
    metrics = undefined;
    visible = false;
    now = 1000;
    tops = [];
    keyboard = new KeyboardTop(
      {
        metrics: () => metrics,
        isVisible: () => visible,
        screenHeight: () => 800,
        now: () => now,
      },
      (top) => tops.push(top),
    );
  });

  test("changes once per opening, and uses the system's frame when both sources agree", () => {
    keyboard.shown({ timestamp: 1, height: 300 });
    keyboard.shown({ timestamp: 2, height: 300 });
    // 800 - 476 - 324 is 0, so the sources agree and 476 is used. The next frame fits a height of
    // 200 in neither way, so the result is 800 - 200 = 600.
    metrics = { screenY: 476, height: 300 }; // above a navigation bar of 24
    keyboard.shown({ timestamp: 3, height: 324 });
    metrics = { screenY: 100, height: 10 };
    keyboard.shown({ timestamp: 4, height: 200 });
    expect(tops).toEqual([500, 476, 600]);
  });

  test("ignores late and invalid events", () => {
    keyboard.shown({ timestamp: 10, height: 300 });
    keyboard.hidden({ timestamp: 9, height: 0 });
    visible = true;
    keyboard.hidden({ timestamp: 11, height: 0 });
    for (const height of [0, Number.NaN]) keyboard.shown({ timestamp: 12, height });
    keyboard.systemShowed({ screenY: -1, height: 300 });
    expect(tops).toEqual([500]);

    // The hide is stamped with the fake clock's 1000, so a show event at 999 is late and one at
    // 1001 counts.
    keyboard.systemHid();
    keyboard.shown({ timestamp: 999, height: 300 });
    expect(tops).toEqual([500, null]);
    keyboard.shown({ timestamp: 1001, height: 300 });
    expect(tops).toEqual([500, null, 500]);
  });

  test("is right again after a rotation and after a return to the app", () => {
    keyboard.shown({ timestamp: 1, height: 300 });
    // Without a frame the last height is reused: 400 - 300 = 100. Once a frame exists, its 180
    // wins.
    keyboard.screenChanged(400);
    metrics = { screenY: 180, height: 220 };
    keyboard.screenChanged(400);
    keyboard.appReturned();
    metrics = undefined;
    keyboard.appReturned();
    expect(tops).toEqual([500, 100, 180, 180, null]);
  });
});

test("only what the keyboard covers is added", () => {
  expect(keyboardOverlap(800, null)).toBe(0);
  expect(keyboardOverlap(800, 500)).toBe(300);
  expect(keyboardOverlap(400, 500)).toBe(0);
});
