/*
 * Runs the connection test against a scripted model server or a stubbed fetch, and looks at three
 * results: the error thrown, the diagnostic log and the usage records. Cases with a server go
 * through testAgainst, which hands over to testOver, so both paths share its check that the key
 * shows up in none of the three. The case of failing sinks calls the function directly, since it
 * needs a log and a ledger that throw.
 */
import { inspect } from "node:util";
import { expect, test } from "vitest";
import { type AppError, toAppError } from "@/domain/core/app-error";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { ModelUsageRecord } from "@/domain/models/usage-records";
import { memoryPlatform } from "@/platform/memory/platform";
import type { HttpFetch } from "@/platform/platform";
import { fetchOf, sseText } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";
import { type ScriptedReply, startModelServer } from "../../../../tests/support/models/server";
import { firstContentTimeoutMs, testMobileModelConnection } from "./connection-test";

const KEY = "sk-very-secret";

async function testOver(fetch: HttpFetch, changes: Partial<CustomModelConfig> = {}, apiKey = KEY) {
  const logged: object[] = [];
  const recorded: ModelUsageRecord[] = [];
  // The catch turns a rejection into a value, so undefined means that the connection test passed.
  const failure: unknown = await testMobileModelConnection({
    platform: memoryPlatform({ fetch }),
    model: modelConfig("m", changes),
    apiKey,
    diagnostic: (record) => logged.push(record),
    usage: { record: async (record) => void recorded.push(record) },
  }).catch((thrown) => thrown);
  // Looks at the raw failure, before toAppError converts it. Unlimited depth matters because
  // inspect otherwise cuts off nested objects, and a key deeper down would go unnoticed.
  expect(inspect([failure, logged, recorded], { depth: null })).not.toContain(KEY);
  const error: AppError | undefined = failure === undefined ? undefined : toAppError(failure);
  return { error, logged, recorded };
}

async function testAgainst(
  reply: ScriptedReply,
  changes: Partial<CustomModelConfig> = {},
  apiKey = KEY,
) {
  const server = await startModelServer({ fallback: reply });
  try {
    // This fetch is the global one, so the request really travels over HTTP. The changes are
    // spread last and could replace the server's address.
    const result = await testOver(fetch, { baseUrl: server.baseUrl, ...changes }, apiKey);
    return { ...result, requests: server.requests };
  } finally {
    await server.close();
  }
}

test("a model at home passes without a key; the call is logged and its usage recorded", async () => {
  const ollama = { provider: "ollama", reasoning: false };
  const { error, logged, recorded, requests } = await testAgainst("OK", ollama, "");
  expect(error).toBeUndefined();
  expect(requests).toMatchObject([{ headers: { authorization: "Bearer ollama" } }]);
  expect(requests[0]?.body?.messages.at(-1)).toEqual({ role: "user", content: "Reply with OK." });
  // Matches the whole serialized log, so an added, missing or reordered field fails the test; just
  // the elapsed time may vary.
  expect(JSON.stringify(logged)).toMatch(
    /^\[{"operation":"connection-test","elapsedMs":\d+,"responseKind":"event-stream","eventCount":5,"responseStatus":200,"firstEvent":"start","outcome":"succeeded"}]$/,
  );
  expect(recorded).toMatchObject([
    {
      id: expect.stringMatching(/^\d+:connection:1$/),
      module: "model-test",
      actor: "connection-test",
      status: "completed",
      tokens: { input: 10, output: 5 },
    },
  ]);
});

// The columns after the reply are the expected error text, the phase logged and the usage status.
// The first two replies reach their end, so their usage counts as "completed" although the
// connection test rejects them.
test.each<[string, ScriptedReply, string, string, string]>([
  ["cut", { text: "O", finishReason: "length" }, "被输出上限截断", "stream", "completed"],
  ["only thought", { thinking: "嗯", text: " " }, "没有返回测试正文", "stream", "completed"],
  ["unfinished", { text: "OK", cut: "end" }, "无法识别的流式响应", "stream", "failed"],
  ["a web page", { status: 200, body: "<html>" }, "请检查 Base URL", "stream", "failed"],
  [
    "a refusal that quotes the key",
    { status: 401, body: { error: { message: `Incorrect key: ${KEY}`, code: KEY } } },
    "认证失败",
    "http",
    "failed",
  ],
])(
  "an answer that is %s fails, and is not retried",
  async (_, reply, text, failurePhase, status) => {
    const { error, logged, recorded, requests } = await testAgainst(reply);
    expect(error?.message).toContain(text);
    expect(logged).toMatchObject([{ outcome: "failed", failurePhase, errorCode: error?.code }]);
    expect(recorded).toMatchObject([{ status }]);
    expect(requests).toHaveLength(1);
  },
);

test.each<[string, Partial<CustomModelConfig>, string, string]>([
  ["the request fails, quoting the key", {}, KEY, "无法连接模型服务"],
  ["there is no key", {}, "", "认证失败"],
  [
    "the settings can't be sent",
    { provider: "minimax-codeplan", reasoning: false },
    KEY,
    "不能关闭思考",
  ],
])("without a response: %s", async (_, changes, apiKey, text) => {
  // Puts the whole request into the error's message, which gives testOver's key check something to
  // catch. For unsendable settings, the expected text differs from that of a failed fetch, which
  // shows that the settings' own refusal gets through.
  const failing: HttpFetch = (_url, request) => Promise.reject(new Error(JSON.stringify(request)));
  const { error, logged } = await testOver(failing, changes, apiKey);
  expect(error?.message).toContain(text);
  expect(logged).toMatchObject([{ responseKind: "unavailable", failurePhase: "request" }]);
});

test("neither a failing log nor a failing ledger fails the test", async () => {
  // Throws at once instead of returning a rejected promise, so the caller has to guard the call
  // itself.
  const fail = () => {
    throw new Error("full");
  };
  const fetch = fetchOf(
    sseText([{ choices: [{ delta: { content: "OK" }, finish_reason: "stop" }] }]),
  );
  const passing = testMobileModelConnection({
    platform: memoryPlatform({ fetch }),
    model: modelConfig("m"),
    apiKey: KEY,
    diagnostic: fail,
    usage: { record: fail },
  });
  await expect(passing).resolves.toBeUndefined();
});

// Reasoning is off unless a row changes it. The plain model gets 15 seconds; being managed by the
// site, reasoning, or the id kimi-k3 alone each raises that to 300.
test.each<[Partial<CustomModelConfig>, number]>([
  [{}, 15_000],
  [{ managed: { source: "site", enabled: true, available: true } }, 300_000],
  [{ reasoning: true }, 300_000],
  [{ modelId: "kimi-k3" }, 300_000],
])("%j may take %i ms to begin", (changes, timeoutMs) => {
  expect(firstContentTimeoutMs(modelConfig("m", { reasoning: false, ...changes }))).toBe(timeoutMs);
});

test("a model that takes no tools fails; one that calls the tool passes", async () => {
  const refusal = { error: { message: "gemma:2b does not support tools", type: "api_error" } };
  // A request without tools would be answered "OK", so the failure proves that the connection test
  // sends some.
  const refused = await testAgainst(({ body }) =>
    body?.tools ? { status: 400, body: refusal } : "OK",
  );
  expect(refused.error?.message).toMatch(/^这个模型不支持工具调用/);
  // This reply has a tool call and no text, and still passes, unlike the reply above that holds
  // only thought.
  const calling = await testAgainst({ toolCalls: [{ name: "read", arguments: { id: "a" } }] });
  expect(calling.error).toBeUndefined();
});

test.each([true, false])(
  "a limit that a run would be refused is noticed (thinks: %s)",
  async (reasoning) => {
    const refusal = {
      status: 400,
      body: { error: { message: "max_tokens must be at most 8192" } },
    };
    // A request that names no limit counts as 0 and is accepted.
    const answer: ScriptedReply = ({ body }) =>
      Number(body?.max_tokens ?? 0) > 8192 ? refusal : "OK";
    const guessed = await testAgainst(answer, { reasoning });
    expect(guessed.error).toBeUndefined();
    // With no limit in the settings, 128,000 is tried first and refused, being above 8192; the
    // second request leaves the field out and passes.
    expect(guessed.requests.map(({ body }) => body?.max_tokens)).toEqual([128_000, undefined]);
    // A limit set by hand is treated differently: 9000 is also above 8192, but here the refusal
    // surfaces as an error that points to the advanced settings.
    const set = await testAgainst(answer, { reasoning, maxTokens: 9000 });
    expect(set.error?.message).toContain("“高级配置”");
  },
);
