import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { pendingReply } from "@/agent/transport/messages/model";
import { createAssistantMessageEventStream } from "@/agent/transport/stream/assistant-stream";
import { modelOf } from "../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../tests/support/models/configs";
import { resolveSummaryModel } from "./summary-model";
import { streamSummary } from "./summary-stream";
import { emptyStreamTiming } from "./summary-watchdog";

const clock = { now: () => Date.now(), elapsed: () => Date.now() };
const NEVER_STOPPED = new AbortController().signal;
const reply = pendingReply(modelOf("openai-completions"), 0);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

function supervise() {
  const stream = createAssistantMessageEventStream();
  const timing = emptyStreamTiming();
  const outcome = streamSummary(() => stream, NEVER_STOPPED, timing, clock).then(
    () => "finished",
    (failure) => failure.kind,
  );
  return { stream, timing, outcome };
}

test.each([
  [[180], "first-response"],
  [[10, 180], "idle"],
  [[170, 170, 170, 90], "total"],
  [[170, 170, 170, 89], "finished"],
])("events after pauses of %j seconds end as %s", async (pauses, expected) => {
  const { stream, timing, outcome } = supervise();
  for (const seconds of pauses) {
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    stream.push({ type: "start", partial: reply });
  }
  stream.push({ type: "done", reason: "stop", message: reply });
  expect(await outcome).toBe(expected);
  expect(timing.maxSilenceMs).toBe(Math.max(...pauses) * 1000);
});

test("a final event that comes too late is refused, though no timer has fired", async () => {
  const { stream, outcome } = supervise();
  vi.setSystemTime(Date.now() + 180_000);
  stream.push({ type: "done", reason: "stop", message: reply });
  expect(await outcome).toBe("first-response");
});

test("a key store that never answers is given up", async () => {
  const keys = { getApiKey: () => new Promise<null>(() => {}) };
  const resolving = resolveSummaryModel(modelConfig("m"), undefined, keys, NEVER_STOPPED, clock);
  vi.advanceTimersByTime(180_000);
  await expect(resolving).rejects.toMatchObject({ kind: "first-response" });
});
