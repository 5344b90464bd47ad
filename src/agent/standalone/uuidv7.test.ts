import { expect, onTestFinished, test, vi } from "vitest";
import { createUuidv7Generator, uuidv7 } from "./uuidv7";

test("the time, the counter and the random bytes each have their bits", () => {
  const next = createUuidv7Generator((count) => new Uint8Array(count).fill(0xff));
  expect(next(0x017f22e279b0)).toBe("017f22e2-79b0-77ff-bfff-ffffffffffff");
  expect(next(0)).toBe("00000000-0000-7800-8000-0001ffffffff");
  expect(() => next(2 ** 48)).toThrow(RangeError);
});

test("ids rise while the clock goes back, also on an engine without crypto", () => {
  let now = Date.now();
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now--);
  onTestFinished(() => {
    clock.mockRestore();
    vi.unstubAllGlobals();
  });
  vi.stubGlobal("crypto", undefined);
  const ids = Array.from({ length: 300 }, () => uuidv7());
  expect([...new Set(ids)].sort()).toEqual(ids);
});
