/*
 * Covers the two halves of the usage display: which reply supplies the token count, and what share
 * of the window that count makes. The first table varies the newest reply after an older one with
 * 100 tokens; the second test keeps the count at 300,000 and varies the model.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { ConversationSyncRemote } from "@/domain/conversation/sync-remote";
import { contextUsageMeasurement } from "@/domain/standalone/context-usage";
import { latestModelContextTokens } from "./context-usage";

const createdAt = "2026-03-10T12:00:00.000Z";

/**
 * The changes are spread last, so a case can override the role and the status too.
 */
function reply(changes: Partial<ChatMessage>): ChatMessage {
  const message = { id: "m", content: "", createdAt, proposalIds: [], modelConfigId: "a" };
  return { ...message, role: "assistant", status: "complete", ...changes };
}

const summary = {
  id: "c",
  status: "completed",
  reason: "manual",
  createdAt,
  tokensAfter: 40,
} as const;
/**
 * Expected wherever the newest reply is passed over and the search goes back to the older one.
 */
const EARLIER = { tokens: 100, source: "measured" };

// A finished reply without a count, or any reply with a count of 0, still ends the search and
// gives undefined, not the older 100. In the "just summarised" case the second summary is ignored
// for its omittedTurns, so the 40 of the first one decides.
test.each<[string, Partial<ChatMessage>, object | undefined]>([
  ["still streaming", { status: "streaming" }, EARLIER],
  ["of another model", { modelConfigId: "b", contextTokens: 40 }, EARLIER],
  ["from another device", { remote: {} as ConversationSyncRemote, contextTokens: 40 }, EARLIER],
  ["finished without a count", {}, undefined],
  ["with a count of 0", { status: "streaming", contextTokens: 0 }, undefined],
  [
    "just summarised",
    {
      contextTokens: 40,
      contextCompactions: [summary, { ...summary, tokensAfter: 30, omittedTurns: 1 }],
    },
    { tokens: 40, source: "compaction" },
  ],
  [
    "measured after its summary",
    { contextTokens: 55, contextCompactions: [summary] },
    { tokens: 55, source: "measured" },
  ],
])("the reading when the newest reply is %s", (_, newest, reading) => {
  // The user message at the end must not be taken for the newest reply.
  const messages = [reply({ contextTokens: 100 }), reply(newest), reply({ role: "user" })];
  expect(latestModelContextTokens(messages, "a")).toEqual(reading);
});

test("usage is a share of the window, which is known only from the author or a catalog", () => {
  const model = { id: "a", provider: "custom", api: "openai-completions", modelId: "x" };
  const input = { messages: [reply({ contextTokens: 300_000 })], budgetTokens: 160_000 };
  expect(contextUsageMeasurement(input)).toMatchObject({ state: "no-model", windowKnown: true });
  expect(contextUsageMeasurement({ ...input, model: { ...model, id: "b" } })).toEqual({
    state: "unmeasured",
    contextWindow: 272_000,
    windowKnown: false,
    working: 160_000,
    summarizeAt: 128_000,
    drawRatio: 0,
  });
  // 300,000 of the default 272,000 is about 110.3 percent; the percentage keeps the excess while
  // the ring stops at 1.
  expect(contextUsageMeasurement({ ...input, model })).toMatchObject({
    state: "over-limit",
    usedPercentage: expect.closeTo(110.3, 1),
    remainingPercentage: 0,
    drawRatio: 1,
  });
  // Either way the window is 1,000,000, once by the catalog id and once by the model's own
  // setting, so 300,000 tokens leave 70 percent.
  for (const known of [{ modelId: "glm-5.3" }, { contextWindow: 1_000_000 }]) {
    expect(contextUsageMeasurement({ ...input, model: { ...model, ...known } })).toMatchObject({
      state: "measured",
      windowKnown: true,
      remainingPercentage: 70,
    });
  }
});
