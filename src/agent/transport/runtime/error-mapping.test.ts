import { expect, test } from "vitest";
import { isRetryableAssistantError } from "@/agent/loop/retry/classification";
import { failureTexts } from "@/agent/transport/http/failure-texts";
import type { WireApi } from "@/domain/models/settings";
import { runtimeOver } from "../../../../tests/support/agent/model-runtime";
import { recordedAnswers } from "../../../../tests/support/agent/provider-streams";
import { fetchOf, HELLO, sseText, WIRE_API_IDS } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";
import { describeWithSamples } from "../../../../tests/support/samples";
import { safeAgentMessageError } from "./error-mapping";

const WRONG_KEY = "认证失败，请检查该模型的 API Key。";
const UNAVAILABLE = "模型服务暂时不可用，请稍后重试。";
const TOO_OFTEN = "请求过于频繁或额度不足，请稍后重试。";
const NO_QUOTA = "模型服务的余额或额度不足，请充值、稍后重试，或换一个模型。";
const NO_TOOLS = "这个模型不支持工具调用，不能读取和修改作品，请换一个模型。";
const NO_IMAGES = "当前模型不支持图片输入，请切换支持多模态的模型，或不带图片重新发送。";
const WRONG_REGION = "模型服务不向当前网络所在的地区开放，请换一个模型服务。";
const MODERATED = "模型服务拦截了本次请求或回复，请调整内容后重试。";
const REFUSED = "模型服务拒绝了请求（HTTP 400），请核对模型 ID、API 类型和模型参数。";
const NOT_FOUND = "没有找到可用的模型接口（HTTP 404），请检查模型 ID、Base URL 和 API 类型。";
const UNKNOWN_MODEL = "模型服务没有这个模型，请核对模型 ID，或从可用模型列表中选择。";
const WEB_PAGE = expect.stringMatching(/^这个地址返回的是网页/);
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
  [provider("content_policy_violation", 403), "protocol", MODERATED, 400],
  [provider("images_unsupported", 400), "configuration", "当前模型不支持图片输入", 404],
  [provider("malformed_function_call", 400), "protocol", "没能正确发出工具调用"],
  [provider("upstream_stream_incomplete"), "network", "模型流式连接中断"],
  [failureTexts.missingApiKey, "authentication", WRONG_KEY],
  [provider("rate_limit_exceeded", 429), "rate-limit", TOO_OFTEN, 429],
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
  ["openai-completions", 403, "<!DOCTYPE html><title>Just a moment...", WEB_PAGE],
  ["openai-completions", 429, "余额不足", NO_QUOTA],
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

test.each([
  [1002, "rate limit", TOO_OFTEN, true],
  [1039, "token limit", TOO_OFTEN, true],
  [1000, "unknown error", UNAVAILABLE, true],
  [1004, "login fail", WRONG_KEY, false],
  [1008, "insufficient balance", NO_QUOTA, false],
  [1026, "input new_sensitive", MODERATED, false],
])("MiniMax's failure %i (%s) is told as %s", async (status_code, status_msg, told, isRetried) => {
  const body = sseText([{ choices: null, base_resp: { status_code, status_msg } }]);
  const reply = await runtimeOver(fetchOf(body), modelConfig("m")).ask({ messages: [HELLO] });
  expect(safeAgentMessageError(reply).message).toBe(told);
  expect(isRetryableAssistantError(reply)).toBe(isRetried);
});

/** As the providers and relays word them. */
const REFUSALS: readonly (readonly [told: unknown, status: number, error: unknown])[] = [
  [MODERATED, 400, { message: "Content Exists Risk", code: "invalid_request_error" }],
  [MODERATED, 400, { message: "系统检测到输入或生成内容可能包含不安全或敏感内容", code: "1301" }],
  [MODERATED, 400, { message: "rejected because it was considered high risk" }],
  [MODERATED, 400, { code: "InputTextSensitiveContentDetected", message: "The request failed" }],
  [MODERATED, 400, { message: "Output blocked by content filtering policy" }],
  [MODERATED, 403, { message: "Content violates usage guidelines. Failed check: SAFETY" }],
  [MODERATED, 451, { type: "censorship_blocked", message: "The content is blocked." }],
  [MODERATED, 500, { code: "sensitive_words_detected", message: "user sensitive words detected" }],
  [
    MODERATED,
    400,
    { message: "Provider returned error", metadata: { raw: '{"message":"Content Exists Risk"}' } },
  ],
  [NO_TOOLS, 400, { message: "ollama.ai/library/x:7b does not support tools", type: "api_error" }],
  [NO_TOOLS, 404, { message: "No endpoints found that support tool use. To learn more" }],
  [NO_TOOLS, 400, { message: '"auto" tool choice requires --enable-auto-tool-choice' }],
  [NO_TOOLS, 500, { message: "tools param requires --jinja flag", type: "server_error" }],
  [NO_TOOLS, 400, { message: "Function calling is not enabled for models/gemma-3-27b-it" }],
  [NO_TOOLS, 400, { message: "`tool calling` is not supported with this model" }],
  [NO_TOOLS, 400, { message: "Function call is not supported for this model." }],
  [NO_IMAGES, 400, { message: "messages[1]: unknown variant `image_url`, expected `text`" }],
  [NO_IMAGES, 400, { message: "Invalid value: 'input_image'. Supported values: 'input_text'" }],
  [NO_IMAGES, 404, { message: "No endpoints found that support image input" }],
  [NO_IMAGES, 500, { message: "image input is not supported - hint: provide the mmproj" }],
  [NO_IMAGES, 400, { message: "'claude-x' does not support image input." }],
  [NO_IMAGES, 400, { message: "Image input modality is not enabled for models/gemma" }],
  [NO_IMAGES, 400, { message: "Invalid content type. image_url is only supported by some models" }],
  [NO_IMAGES, 400, { message: "The model is not a VLM (Vision Language Model)." }],
  [NO_QUOTA, 403, { message: "user quota is not enough", code: "insufficient_user_quota" }],
  [NO_QUOTA, 403, { message: "用户额度不足, 剩余额度: ¥0.00", type: "new_api_error" }],
  [NO_QUOTA, 403, { message: "预扣费额度失败, 用户剩余额度: ¥0.01" }],
  [NO_QUOTA, 401, { message: "该令牌额度已用尽 !token.RemainQuota = -12" }],
  [NO_QUOTA, 403, { message: "Sorry, your account balance is insufficient", code: 30001 }],
  [NO_QUOTA, 403, { message: "The request failed because your account has an overdue balance." }],
  [NO_QUOTA, 403, { message: "Your newly created team doesn't have any credits yet." }],
  [NO_QUOTA, 429, { message: "余额不足或无可用资源包,请充值。", code: "1113" }],
  [
    WRONG_REGION,
    403,
    {
      code: "unsupported_country_region_territory",
      message: "Country, region, or territory not supported",
    },
  ],
  [WRONG_REGION, 400, { message: "User location is not supported for the API use." }],
  [
    UNKNOWN_MODEL,
    503,
    { message: "当前分组 default 下对于模型 x 无可用渠道", type: "new_api_error" },
  ],
  [UNKNOWN_MODEL, 404, { message: "Not found the model x or Permission denied" }],
  [UNKNOWN_MODEL, 400, { message: "The model `x` has been decommissioned" }],
  [TOO_LONG, 400, { message: "This model's maximum prompt length is 131072 but" }],
  [MODERATED, 400, { message: "您的输入包含违规内容" }],
  [NO_TOOLS, 400, { message: "当前模型不支持工具调用" }],
  [NO_IMAGES, 400, { message: "该模型不支持图片输入" }],
  [TOO_LONG, 400, { message: "Prompt 超长", code: "1261" }],
  // Other faults that speak of the same things.
  [REFUSED, 400, { message: "tools[0].parameters: 'const' is not supported", type: "api_error" }],
  [REFUSED, 400, { message: "image exceeds 5 MB maximum: 6000000 bytes > 5242880 bytes" }],
  [REFUSED, 400, { message: "不支持图片格式 heic" }],
  [REFUSED, 400, { message: "The image format is not supported" }],
  [WRONG_KEY, 401, { message: "无效的令牌", type: "new_api_error" }],
  [REFUSED, 400, { message: "We only support images in PNG, JPEG, GIF and WEBP format" }],
  [REFUSED, 400, { message: "Thinking mode does not support tools with tool_choice required" }],
  [WRONG_KEY, 403, { message: "Your account was closed for violating our usage policies." }],
  [TOO_OFTEN, 429, { message: "当前分组上游负载已饱和，请稍后再试" }],
  [TOO_OFTEN, 429, { message: "本分钟额度不足，请稍后重试" }],
  [UNAVAILABLE, 500, { code: "moderation_timeout", message: "内容安全检测服务异常" }],
];

test.each(REFUSALS)("%s is told of a %i with %j, once", async (told, status, error) => {
  for (const api of WIRE_API_IDS) {
    for (const body of [{ error }, [{ error }], { type: "error", error }]) {
      const { ask } = runtimeOver(
        fetchOf(JSON.stringify(body), { status }),
        modelConfig("m", { api }),
      );
      const reply = await ask({ messages: [HELLO] });
      expect(safeAgentMessageError(reply).message).toEqual(told);
      expect(isRetryableAssistantError(reply)).toBe(
        told === TOO_OFTEN || told === UNAVAILABLE || status === 503,
      );
    }
  }
});

test("a managed model's advice leads to its own page", () => {
  const { baseUrl } = modelConfig("m");
  const toldOf = (source: "free" | "site", failure: string) =>
    safeAgentMessageError(failure, { baseUrl, managed: { source, enabled: true, available: true } })
      .message;
  const failures = [
    provider("stream failure", 401),
    provider("stream failure", 400),
    provider("insufficient_quota", 403),
    provider("context_length_exceeded", 400),
    httpStatus(404),
  ];
  for (const failure of failures) {
    expect(toldOf("free", failure)).toMatch(/。请到“设置 · 免费模型”刷新列表，或换一个模型。$/);
    expect(toldOf("site", failure)).toMatch(/。请到“设置 · 官方小站模型”检查密钥和额度/);
    expect(toldOf("free", failure)).not.toMatch(/API Key|高级配置|模型 ID/);
  }
  expect(toldOf("free", inPhase("network"))).toBe("无法连接模型服务，请检查网络后重试。");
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
