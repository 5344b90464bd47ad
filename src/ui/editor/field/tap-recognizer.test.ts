import { expect, test } from "vitest";
import { TapRecognizer } from "./tap-recognizer";

const at = (pageY: number) => ({ pageX: 100, pageY });

test.each([
  ["a short touch that hardly moves", { moved: 8, lasted: 350, afterScroll: 1000 }, true],
  ["one that moves farther", { moved: 9, lasted: 100, afterScroll: 1000 }, false],
  ["one that rests too long", { moved: 0, lasted: 351, afterScroll: 1000 }, false],
  ["one that catches a scrolling text", { moved: 0, lasted: 50, afterScroll: 179 }, false],
  ["one after the text has come to rest", { moved: 0, lasted: 50, afterScroll: 180 }, true],
])("%s", (_, { moved, lasted, afterScroll }, isTap) => {
  const taps = new TapRecognizer();
  taps.noteScroll(0);
  taps.armGesture(at(200), afterScroll);
  taps.noteMovement(at(200 + moved));
  expect(taps.releaseGesture(at(200), afterScroll + lasted)).toBe(isTap);
});

test("a text that begins to scroll, or a second finger, ends the tap", () => {
  for (const end of ["noteScroll", "cancel"] as const) {
    const taps = new TapRecognizer();
    taps.armGesture(at(200), 1000);
    taps[end](1010);
    expect(taps.releaseGesture(at(200), 1050)).toBe(false);
  }
});
