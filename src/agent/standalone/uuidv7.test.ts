import { expect, onTestFinished, test, vi } from "vitest";
import { webRandom } from "@/platform/web-random";
import { createUuidv7Generator, uuidv7 } from "./uuidv7";

test("the time, the counter and the random bytes each have their bits", () => {
  const ones = { ...webRandom, bytes: (count: number) => new Uint8Array(count).fill(0xff) };
  const next = createUuidv7Generator();
  expect(next(ones, 0x017f22e279b0)).toBe("017f22e2-79b0-77ff-bfff-ffffffffffff");
  expect(next(ones, 0)).toBe("00000000-0000-7800-8000-0001ffffffff");
  expect(() => next(ones, 2 ** 48)).toThrow(RangeError);
});

test("ids rise while the clock goes back", () => {
  let now = Date.now();
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now--);
  onTestFinished(() => clock.mockRestore());
  const ids = Array.from({ length: 300 }, () => uuidv7(webRandom));
  expect([...new Set(ids)].sort()).toEqual(ids);
});
