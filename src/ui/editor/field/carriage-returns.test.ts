import { expect, test } from "vitest";
import { positionShown, rangeInText, withoutReturns, withShownChange } from "./carriage-returns";

const TEXT = "夜\r\n\r\n雨\r停\n了";

test("editing keeps a text's line endings", () => {
  expect(withoutReturns(TEXT)).toBe("夜\n\n雨\n停\n了");
  expect(withShownChange(TEXT, "夜\n\n大雨\n停\n了")).toBe("夜\r\n\r\n大雨\r停\n了");
  expect(withShownChange(TEXT, "夜\n雨\n停\n了")).toBe("夜\r\n雨\r停\n了");
  expect(withShownChange(TEXT, "夜\n\n雨\n停\n了\n")).toBe("夜\r\n\r\n雨\r停\n了\r\n");
});

test("every offset in the field maps to the stored text and back", () => {
  const shown = withoutReturns(TEXT);
  for (let at = 0; at <= shown.length; at += 1) {
    const { start } = rangeInText(TEXT, { start: at, end: at });
    expect(withoutReturns(TEXT.slice(0, start))).toBe(shown.slice(0, at));
    expect(positionShown(TEXT, start)).toBe(at);
  }
});
