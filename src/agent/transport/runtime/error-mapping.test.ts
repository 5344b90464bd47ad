import { expect, test } from "vitest";
import { failureTexts } from "@/agent/transport/http/failure-texts";
import type { WireApi } from "@/domain/models/settings";
import { runtimeOver } from "../../../../tests/support/agent/model-runtime";
import { recordedAnswers } from "../../../../tests/support/agent/provider-streams";
import { fetchOf, HELLO, sseText } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";
import { describeWithSamples } from "../../../../tests/support/samples";
import { safeAgentMessageError } from "./error-mapping";

const WRONG_KEY = "认证失败，请检查该模型的 API Key。";
const NO_QUOTA = "请求过于频繁或额度不足，请稍后重试。";
const MODERATED = "模型服务拦截了本次请求或回复，请调整内容后重试。";
const REFUSED = "模型服务拒绝了请求（HTTP 400），请核对模型 ID、API 类型和模型参数。";
const NOT_FOUND = "没有找到可用的模型接口（HTTP 404），请检查模型 ID、Base URL 和 API 类型。";
const UNKNOWN_MODEL = "模型服务没有这个模型，请核对模型 ID，或从可用模型列表中选择。";
const TOO_LONG = expect.stringMatching(/^内容超出了模型的上下文或输出上限。.*“高级配置”/);

const { provider, httpStatus, inPhase } = failureTexts;

test.each([
  [
    failureTexts.firstContentTimeout(300_000),
    "network",
    "模型等待首段内容超过 5 分钟，请稍后重试。",
  ],
  [failureTexts.idleTimeout(45_000), "network", "模型超过 45 秒没有返回新内容，请稍后重试。"],
  [provider("upstream_timeout", 504), "network", "小站等待上游模型超时", 504],
  [provider("upstream_context_unknown", 409), "configuration", "小站无法恢复当前工具上下文", 409],
  [provider("content_policy_violation", 403), "protocol", MODERATED, 403],
  [provider("upstream_stream_incomplete"), "network", "模型流式连接中断"],
  [failureTexts.missingApiKey, "authentication", WRONG_KEY],
  [provider("rate_limit_exceeded", 429), "rate-limit", NO_QUOTA, 429],
  [httpStatus(422), "configuration", "模型服务拒绝了请求（HTTP 422）", 422],
  [httpStatus(404), "configuration", NOT_FOUND, 404],
  [httpStatus(504), "network", "模型请求超时", 504],
  [provider("overloaded_error", 529), "server", "模型服务暂时不可用", 529],
  [inPhase("protocol"), "protocol", "无法识别的流式响应"],
  [failureTexts.endedEarly, "protocol", "无法识别的流式响应"],
  [inPhase("configuration"), "server", "模型服务请求失败"],
  [httpStatus(302), "server", "模型服务请求失败"],
  [failureTexts.overallTimeout, "network", "无法连接模型服务"],
])("%s is told as %s: %s", (errorMessage: string, code: string, text: string, status?: number) => {
  const expected = { code, message: expect.stringContaining(text), status };
  for (const failure of [{ errorMessage }, new Error(errorMessage), errorMessage]) {
    expect(safeAgentMessageError(failure)).toEqual(expected);
  }
});

test("whatever was thrown gives a record", () => {
  for (const failure of [undefined, null, 401, {}, { errorMessage: undefined }]) {
    expect(safeAgentMessageError(failure).code).toBe("server");
  }
});

test.each([
  ["http://127.0.0.1:11434", "指向手机自身"],
  ["http://192.168.1.20", "无法连接局域网 HTTP 服务"],
  ["http://8.8.8.8", "公网请改用 HTTPS"],
  ["https://api.example", "请检查网络、Base URL 和 HTTPS/TLS"],
])("the advice when %s can't be reached", (baseUrl, advice) => {
  expect(safeAgentMessageError(inPhase("network"), { baseUrl }).message).toContain(advice);
});

async function toldOf(api: WireApi, status: number, body: string | Uint8Array): Promise<string> {
  const { ask } = runtimeOver(fetchOf(body, { status }), modelConfig("m", { api }));
  return safeAgentMessageError(await ask({ messages: [HELLO] })).message;
}

const finish = (finish_reason: string) => sseText([{ choices: [{ finish_reason }] }]);
const errorBody = (error: object) => JSON.stringify({ error });

test.each<[WireApi, number, string, string]>([
  ["openai-completions", 200, finish("content_filter"), MODERATED],
  ["openai-completions", 200, finish("sensitive"), MODERATED],
  ["openai-completions", 400, errorBody({ code: "data_inspection_failed" }), MODERATED],
  ["openai-completions", 402, errorBody({ message: "Insufficient Balance" }), NO_QUOTA],
  ["openai-completions", 400, errorBody({ code: "Arrearage" }), NO_QUOTA],
  ["anthropic-messages", 400, errorBody({ message: "Your credit balance is too low" }), NO_QUOTA],
  ["google-generative-ai", 400, errorBody({ details: [{ reason: "API_KEY_INVALID" }] }), WRONG_KEY],
  ["openai-completions", 200, '{\n  "error": "Insufficient Balance"\n}', NO_QUOTA],
  ["openai-completions", 200, sseText([{ error: "Insufficient Balance" }]), NO_QUOTA],
  ["openai-completions", 400, errorBody({ message: "Model Not Exist" }), UNKNOWN_MODEL],
  ["openai-completions", 404, "<html>", NOT_FOUND],
  ...[
    "max_tokens is too large: 128000. This model supports at most 8192 completion tokens",
    "This model's maximum context length is 32768 tokens. However, you requested 40000 tokens",
    "prompt is too long: 210000 tokens > 200000 maximum",
  ].map((message): [WireApi, number, string, string] => [
    "anthropic-messages",
    400,
    errorBody({ message }),
    TOO_LONG,
  ]),
])("%s answering %i %s is told as %s", async (api, status, body, told) => {
  expect(await toldOf(api, status, body)).toEqual(told);
});

describeWithSamples("recorded errors", () => {
  const BY_FILE = [
    ["credit", NO_QUOTA],
    ["unknown-model", UNKNOWN_MODEL],
    ["context-exceeded", TOO_LONG],
  ] as const;
  const BY_STATUS: Record<number, string> = { 400: REFUSED, 401: WRONG_KEY, 404: NOT_FOUND };
  test.each(recordedAnswers().filter(({ status }) => status !== 200))("$file", async (answer) => {
    const [, fitting] = BY_FILE.find(([part]) => answer.file.includes(part)) ?? [];
    const told = await toldOf(answer.api, answer.status, answer.bytes);
    expect(told).toEqual(fitting ?? BY_STATUS[answer.status]);
  });
});
