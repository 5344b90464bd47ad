import { expect, test } from "vitest";
import { userTextMessage } from "@/agent/loop/messages";
import { failureTexts } from "@/agent/transport/http/failure-texts";
import {
  callsReply,
  failureReply,
  scriptedAgent,
  testTool,
  transcriptOf,
} from "../../../../tests/support/agent/agent-loop";
import { isRetryableAssistantError } from "./classification";
import { jitterAgentTurnRetryDelay } from "./policy";
import { runAgentWithTurnRetries, type TurnRetryOptions } from "./turn-retries";

const DROPPED = failureReply(failureTexts.inPhase("network"));
const UPSTREAM = failureReply(failureTexts.provider("upstream_timeout"));

async function runWithRetries(
  replies: Parameters<typeof scriptedAgent>[0],
  options: Partial<TurnRetryOptions> = {},
) {
  const { agent } = scriptedAgent(replies, { tools: [testTool("a")] });
  const seen = { attempts: [] as string[], waits: [] as number[], ends: 0 };
  await runAgentWithTurnRetries({
    agent,
    initialPrompt: userTextMessage("go"),
    runId: "r",
    retryPolicy: { random: () => 0.5, sleep: async (ms) => void seen.waits.push(ms) },
    onTurnStarted: (turn) =>
      void seen.attempts.push(`${turn.turnId} ${turn.attempt}/${turn.maxAttempts}`),
    onEvent: ({ type }) => {
      if (type === "agent_end") seen.ends += 1;
    },
    ...options,
  });
  return { ...seen, agent };
}

test("a turn that keeps failing is tried six times, and only its last failure stays", async () => {
  const { waits, ends, agent } = await runWithRetries(Array(7).fill(DROPPED));
  expect(waits).toEqual([2000, 5000, 10_000, 20_000, 30_000]);
  expect([ends, transcriptOf(agent)]).toEqual([1, ["user: go", "assistant:"]]);
});

test("a provider's own wait counts when it is longer, up to a minute", async () => {
  const replies = [1000, 9000, 3_600_000].map((retryAfterMs) => ({ ...DROPPED, retryAfterMs }));
  const { waits } = await runWithRetries([...replies, "done"]);
  expect(waits).toEqual([2000, 9000, 60_000]);
});

test("the site's time-out is retried once a turn, and no tool runs twice", async () => {
  const replies = [UPSTREAM, callsReply(["a"]), DROPPED, UPSTREAM, UPSTREAM, "unused"];
  const { attempts, ends, agent } = await runWithRetries(replies);
  expect(attempts).toEqual([
    "r:turn:1 1/6",
    "r:turn:1 2/2",
    "r:turn:2 1/6",
    "r:turn:2 2/6",
    "r:turn:2 3/3",
  ]);
  expect(ends).toBe(1);
  expect(transcriptOf(agent)).toEqual(["user: go", "assistant:", "toolResult: a", "assistant:"]);
});

test("an abort cuts the wait short", async () => {
  const controller = new AbortController();
  const run = runWithRetries([DROPPED, "unused"], {
    signal: controller.signal,
    retryPolicy: { delaysMs: [60_000] },
    onRetryScheduled: () => void setImmediate(() => controller.abort()),
  });
  await expect(run).rejects.toMatchObject({
    name: "AbortError",
    message: "Agent turn retry was aborted.",
  });
});

test.each([
  [failureTexts.endedEarly, true],
  [failureTexts.overallTimeout, true],
  [failureTexts.firstContentTimeout(1), true],
  [failureTexts.provider("stream failure", 429), true],
  [failureTexts.provider("overloaded_error", 529), true],
  [failureTexts.provider("upstream_stream_incomplete"), true],
  ["quillmere fetch cleartext", true],
  [failureTexts.provider("malformed_function_call"), true],
  [failureTexts.provider("insufficient_quota", 429), false],
  [failureTexts.provider("context_length_exceeded", 400), false],
  [failureTexts.sameCalls, false],
  [failureTexts.provider("content_filter", 500), false],
  [failureTexts.provider("stream failure", 401), false],
  [failureTexts.inPhase("protocol"), false],
  [failureTexts.missingApiKey, false],
  [failureTexts.webPage, false],
])("%s is retried: %s", (text, expected) => {
  expect(isRetryableAssistantError(failureReply(text))).toBe(expected);
});

test("a wait stays within a fifth of its delay, whatever the random source gives", () => {
  const waits = [-1, 0, Number.NaN, 7].map((drawn) => jitterAgentTurnRetryDelay(1000, () => drawn));
  expect(waits).toEqual([800, 800, 1000, 1200]);
});
