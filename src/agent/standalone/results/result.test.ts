import { expect, test } from "vitest";
import { FileError } from "./errors";
import { err, getOrThrow, toError } from "./result";
import { matchError, TaggedError } from "./tagged-error";

test("a failure is thrown as the very error, which has a cause only when given one", () => {
  const error = new FileError("not_found", "gone", "a.md");
  expect(() => getOrThrow(err(error))).toThrow(error);
  expect("cause" in error).toBe(false);
  expect(new FileError("not_found", "gone", "a.md", error).cause).toBe(error);
});

test.each([
  ["text", "text"],
  [{ n: 1 }, '{"n":1}'],
  [10n, "10"],
  [undefined, ""],
])("anything thrown becomes an error: %s", (thrown, message) => {
  expect(toError(thrown).message).toBe(message);
});

test("a tagged error keeps its fields, and is matched by its tag", () => {
  const Missing = TaggedError("Missing");
  const error = new Missing({ message: "gone", id: 7 });
  expect(JSON.stringify(error)).toBe('{"_tag":"Missing","message":"gone","name":"Missing","id":7}');
  expect([Missing.is(error), TaggedError("Missing").is(error)]).toEqual([true, false]);
  expect(matchError(error, { Missing: ({ id }) => id })).toBe(7);
  expect(() => matchError(error, { Other: () => 0 })).toThrow();
});
