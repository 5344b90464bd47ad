import { expect, test } from "vitest";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { ModelUsageRecord } from "@/domain/models/usage-records";
import { memoryPlatform } from "@/platform/memory/platform";
import type { HttpFetch } from "@/platform/platform";
import { recordedAnswers } from "../../../tests/support/agent/provider-streams";
import { fetchOf, sseText } from "../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../tests/support/models/configs";
import { describeWithSamples } from "../../../tests/support/samples";
import { requestSummary } from "./summary-request";

async function request(answer: HttpFetch, changes: Partial<CustomModelConfig>) {
  const bodies: unknown[] = [];
  const usage: ModelUsageRecord[] = [];
  const diagnostics: object[] = [];
  const fetch: HttpFetch = (url, sent) => {
    bodies.push(JSON.parse(String(sent?.body)));
    return answer(url, sent);
  };
  const outcome: string = await requestSummary(
    {
      platform: memoryPlatform({ fetch }),
      config: modelConfig("m", { provider: "custom", reasoning: false, ...changes }),
      apiKey: "key",
      module: "writing",
      usage: { record: async (record) => void usage.push(record) },
      diagnostic: (record) => diagnostics.push(record),
    },
    "对话",
    new AbortController().signal,
  ).catch((failure) => `failed: ${failure.kind ?? failure}`);
  return { outcome, bodies, usage, diagnostics };
}

// The request and the reserve leave a little under 2,000 tokens of it.
const SMALL_WINDOW = { contextWindow: 6300, maxTokens: 6000 };
const CAP = expect.toSatisfy((cap: number) => cap > 1800 && cap < 2000);

test.each([
  ["openai-completions", { max_tokens: CAP }],
  ["openai-responses", { max_output_tokens: CAP }],
  ["anthropic-messages", { max_tokens: CAP }],
  ["google-generative-ai", { generationConfig: { maxOutputTokens: CAP, temperature: 0.7 } }],
] as const)("%s is told how much output the window has room for", async (api, body) => {
  const { bodies } = await request(fetchOf("", { status: 500 }), { api, ...SMALL_WINDOW });
  expect(bodies).toMatchObject([body]);
});

test("nothing is sent when thinking alone would use up the output", async () => {
  const thinking = { reasoning: true, defaultThinkingLevel: "high", ...SMALL_WINDOW };
  const sent = await request(fetchOf(""), { api: "anthropic-messages", ...thinking });
  expect(sent).toMatchObject({ outcome: "failed: incomplete", bodies: [] });
});

test("a cut summary is still paid for; a reply without usage is only logged", async () => {
  const chunk = (finish_reason: string) => ({
    choices: [{ delta: { content: "摘要" }, finish_reason }],
  });
  const counts = { usage: { prompt_tokens: 70, cache_tokens: 30, completion_tokens: 5 } };
  expect(await request(fetchOf(sseText([chunk("length"), counts])), {})).toMatchObject({
    usage: [{ status: "failed", tokens: { input: 70, cacheRead: 30, output: 5, total: 105 } }],
    diagnostics: [{ outcome: "failed", failure: "incomplete", finishReason: "length" }],
  });
  expect(await request(fetchOf(sseText([chunk("stop")])), {})).toMatchObject({
    outcome: "摘要",
    usage: [],
    diagnostics: [{ operation: "context-summary", outcome: "completed", responseStatus: 200 }],
  });
});

describeWithSamples("real providers' answers, in chunks of seven bytes", () => {
  test("only a finished text is accepted, and the usage is read as stated", async () => {
    for (const answer of recordedAnswers()) {
      const { file, api, bytes, status } = answer;
      const { outcome, usage } = await request(fetchOf(bytes, { status, nextSize: () => 7 }), {
        api,
      });
      const stopped = ["stop", "STOP", "eos", "end_turn", "completed"].includes(answer.stopReason);
      const isSummary = stopped && answer.toolCalls.length === 0 && answer.text.trim() !== "";
      if (isSummary)
        expect.soft(outcome.replace(/\s/g, ""), file).toBe(answer.text.replace(/\s/g, ""));
      else expect.soft(outcome, file).toMatch(/^failed: (transport|incomplete|empty)$/);
      if (!answer.usage || outcome === "failed: transport") continue;
      const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens } = answer.usage;
      expect.soft(usage[0]?.tokens, file).toMatchObject({
        input: inputTokens - cacheReadTokens - cacheWriteTokens,
        output: outputTokens,
        cacheRead: cacheReadTokens,
      });
    }
  });
});
