import { expect, test } from "vitest";
import { fauxAssistantMessage } from "@/agent/standalone/scripted/replies";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { failureReply } from "../../../../tests/support/agent/agent-loop";
import { retryAssistantCall, retryDelayMs } from "./retry";

const policy = { enabled: true, maxRetries: 2, baseDelayMs: 1 };
const busy = failureReply("Overloaded");

test.each<[AssistantMessage[], string]>([
  [[busy, fauxAssistantMessage("好")], "wait 1, start, true 1, stop"],
  [[busy, busy, busy], "wait 1, start, wait 2, start, false 2, error"],
  [[busy, { ...busy, stopReason: "aborted" }], "wait 1, start, false 1, aborted"],
  [[failureReply("429 insufficient_quota")], "error"],
])("a passing failure is retried within the budget (%#)", async (replies, story) => {
  const log: string[] = [];
  const call = async () => replies.shift() ?? expect.unreachable();
  const { stopReason } = await retryAssistantCall(call, policy, undefined, {
    onRetryScheduled: (_attempt, _most, delayMs) => log.push(`wait ${delayMs}`),
    onRetryAttemptStart: () => log.push("start"),
    onRetryFinished: (success, attempt) => log.push(`${success} ${attempt}`),
  });
  expect([...log, stopReason].join(", ")).toBe(story);
});

test("a long wait is capped, and a stop ends it", async () => {
  const slow = { ...policy, baseDelayMs: 100_000 };
  expect(retryDelayMs(slow, 2000)).toBe(60_000);
  const stop = new AbortController();
  const hooks = { onRetryScheduled: () => void setImmediate(() => stop.abort()) };
  const reply = await retryAssistantCall(async () => busy, slow, stop.signal, hooks);
  expect([reply.stopReason, "errorMessage" in reply]).toEqual(["aborted", false]);
});
