import { expect, test } from "vitest";
import { ProjectOperationQueue } from "./project-operation-queue";

test("tasks of one work follow each other, whatever becomes of them; other works go on", async () => {
  const queue = new ProjectOperationQueue();
  const steps: string[] = [];
  const task = (name: string, end: () => string) => async () => {
    steps.push(`${name} begins`);
    await Promise.resolve();
    steps.push(`${name} ends`);
    return end();
  };
  const failing = task("first", () => {
    throw new Error("The save failed.");
  });
  const results = await Promise.allSettled([
    queue.enqueue("book_a", failing),
    queue.enqueue(
      "book_a",
      task("second", () => "saved"),
    ),
    queue.enqueue(
      "book_b",
      task("other", () => "saved"),
    ),
  ]);
  expect(results.map(({ status }) => status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
  expect(steps.filter((step) => !step.startsWith("other"))).toEqual([
    "first begins",
    "first ends",
    "second begins",
    "second ends",
  ]);
  expect(steps.indexOf("other begins")).toBeLessThan(steps.indexOf("first ends"));
});
