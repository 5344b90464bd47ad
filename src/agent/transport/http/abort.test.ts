import { expect, test } from "vitest";
import { ensureKilnCompatibleAbortSignal } from "./abort";

test("a phone's signal, which has no reason, throws an AbortError once it is aborted", () => {
  const phoneSignal = { aborted: false };
  const signal = ensureKilnCompatibleAbortSignal(phoneSignal as AbortSignal);
  expect(() => signal.throwIfAborted()).not.toThrow();
  phoneSignal.aborted = true;
  expect(() => signal.throwIfAborted()).toThrow(expect.objectContaining({ name: "AbortError" }));
});
