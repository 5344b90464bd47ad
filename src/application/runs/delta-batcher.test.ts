import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import { type EventBody, eventsOf } from "../../../tests/support/agent/scripted-agent";
import { createAgentDeltaBatcher } from "./delta-batcher";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function batching() {
  const output: WritingAgentEvent[] = [];
  const batcher = createAgentDeltaBatcher((event) => output.push(event));
  const event = eventsOf({ runId: "run" });
  return { output, push: (body: EventBody) => batcher.push(event(body)) };
}

test("a batch goes out 50 ms after its first delta, however many follow", () => {
  const { output, push } = batching();
  for (const delta of ["一", "二", "", "三"]) {
    push({ type: "text-delta", delta });
    vi.advanceTimersByTime(12);
  }
  expect(output).toEqual([]);
  vi.advanceTimersByTime(2);
  expect(output).toMatchObject([
    { delta: "一二三", sequence: 4, occurredAt: "1970-01-01T00:00:01.000Z" },
  ]);
});

test("subagents that stream in turns get a batch each, and every other event flushes first", () => {
  const { output, push } = batching();
  const child = { type: "subagent", memberId: "m", name: "写手", parentToolCallId: "c" } as const;
  push({ type: "text-delta", delta: "文" });
  push({ type: "thinking-delta", delta: "想" });
  for (const childId of ["b", "a", "a", "b"]) {
    push({ ...child, childId, activity: { type: "text-delta", delta: childId } });
  }
  push({ type: "context-usage", contextTokens: 1 });
  expect(output).toMatchObject([
    { delta: "文" },
    { delta: "想" },
    { activity: { delta: "aa" } },
    { activity: { delta: "bb" } },
    { type: "context-usage" },
  ]);
});
