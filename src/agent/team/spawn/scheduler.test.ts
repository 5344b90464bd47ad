/*
 * Runs the scheduler with a fake task runner and compares the order of events and the final
 * statuses. In the log + marks a start, - an end, and ! a task settled without being started.
 */
import { expect, test } from "vitest";
import type { PlannedSubagentTask } from "@/domain/teams/subagent-call";
import { runSubagentTasks } from "./scheduler";

/**
 * The entry being a manager does not make a task exclusive: the scheduler reads only the flag,
 * which the rows set themselves.
 */
const entry = { kind: "manager", definition: { id: "m", name: "m", description: "" } } as const;

function task(key: string, changes: Partial<PlannedSubagentTask> = {}): PlannedSubagentTask {
  // Every index can be 0, because the scheduler goes by key and list order.
  return { index: 0, key, entry, task: key, dependsOn: [], ...changes };
}

async function schedule(tasks: readonly PlannedSubagentTask[], maxConcurrency: number) {
  const controller = new AbortController();
  const log: string[] = [];
  const settled = await runSubagentTasks({
    tasks,
    maxConcurrency,
    signal: controller.signal,
    async runTask({ key }) {
      log.push(`+${key}`);
      // Yields to the event loop between start and end, so tasks started in the same pass overlap
      // in the log.
      await new Promise(setImmediate);
      log.push(`-${key}`);
      // The abort comes before the throw, so the scheduler finds the signal aborted when it judges
      // the error and reports aborted instead of error.
      if (key === "stop") controller.abort();
      if (key === "stop" || key === "throw") throw new Error("坏了");
      return { status: "completed", summary: key };
    },
    settleUnstarted: ({ key }) => log.push(`!${key}`),
  });
  return [log.join(" "), settled.map(({ outcome }) => outcome.status).join(" ")];
}

test.each([
  [
    "an exclusive task runs alone",
    [task("a"), task("m", { exclusive: true }), task("b"), task("n", { exclusive: true })],
    5,
    ["+a +b -a -b +m -m +n -n", "completed completed completed completed"],
  ],
  [
    "a failure skips at once, without waiting for the other prerequisites",
    [task("throw"), task("a"), task("b", { dependsOn: ["a", "throw"] })],
    5,
    ["+throw +a -throw !b -a", "error completed skipped"],
  ],
  [
    "a stop settles what has not started",
    [task("stop"), task("a"), task("b", { dependsOn: ["stop"] })],
    1,
    ["+stop -stop !a !b", "aborted aborted aborted"],
  ],
  ["nothing waits for ever", [task("a", { dependsOn: ["x"] })], 1, ["!a", "skipped"]],
])("%s", async (_, tasks, maxConcurrency, expected) => {
  expect(await schedule(tasks, maxConcurrency)).toEqual(expected);
});
