import { expect, test } from "vitest";
import { latch } from "../../../tests/support/apps/agent";
import { createSubagentWriteLock } from "./write-lock";

test("a waiter that gives up lets nobody pass the holder, and a failure releases the lock", async () => {
  const lock = createSubagentWriteLock();
  const { signal } = new AbortController();
  const impatient = new AbortController();
  const held = latch();
  const log: string[] = [];
  const first = lock.run(signal, async () => {
    await held.opened;
    log.push("first");
    throw new Error("坏了");
  });
  const second = lock.run(impatient.signal, async () => log.push("second"));
  const third = lock.run(signal, async () => log.push("third"));

  impatient.abort();
  await expect(second).rejects.toThrow("子智能体运行已中止。");
  await lock.ask(signal, async () => log.push("question"));
  await new Promise(setImmediate);
  held.open();
  await expect(first).rejects.toThrow("坏了");
  await third;
  expect(log).toEqual(["question", "first", "third"]);
});
