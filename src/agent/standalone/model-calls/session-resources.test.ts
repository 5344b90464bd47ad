import { expect, test } from "vitest";
import { cleanupSessionResources, registerSessionResourceCleanup } from "./session-resources";

test("a failing clean-up stops no other, and is reported until it is unregistered", () => {
  const cleaned: unknown[] = [];
  const unregister = registerSessionResourceCleanup(() => expect.unreachable());
  registerSessionResourceCleanup((id) => void cleaned.push(id));
  expect(() => cleanupSessionResources("a")).toThrow(AggregateError);
  unregister();
  cleanupSessionResources("b");
  expect(cleaned).toEqual(["a", "b"]);
});
