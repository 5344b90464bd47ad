// Turns the transport's English failure texts into the author's. Nothing of the given text but an
// HTTP status or a time-out's length gets into the result, so no key or address can.
import type { AppError, AppErrorCode } from "@/domain/core/app-error";
import { classifyModelEndpoint, isLanModelEndpoint } from "@/domain/models/endpoint";
import { modelRequestTimeout } from "@/domain/models/request-timeout";
import type { CustomModelConfig } from "@/domain/models/settings";

type Endpoint = Pick<CustomModelConfig, "baseUrl" | "managed">;

interface Rule {
  readonly words?: RegExp;
  readonly statuses?: RegExp;
  /**
   * Is kept in place of the server's own: for one cause, servers give many, or none. 404 says that the
   * model is at fault and not the prompt, and 0 stands for none.
   */
  readonly status?: number;
  readonly code: AppErrorCode;
  readonly message: string;
  /** Ends the message for the author's own models. Of managed ones there is nothing to edit. */
  readonly configAdvice?: string;
}

/** Ends it for the others: their pages bring the current configuration and key. */
const MANAGED_ADVICE = {
  free: "请到“设置 · 免费模型”刷新列表，或换一个模型。",
  site: "请到“设置 · 官方小站模型”检查密钥和额度、刷新列表，或换一个模型。",
};

/** What a server answered. The first rule with a matching word or status applies. */
const SERVER_RULES: readonly Rule[] = [
  {
    words: /upstream_timeout|upstream_startup_timeout/,
    code: "network",
    message: "小站等待上游模型超时，服务端已尝试可用来源，请稍后重试或选择其他模型。",
  },
  {
    words: /upstream_context_unknown/,
    code: "configuration",
    message: "小站无法恢复当前工具上下文，请重新发送请求以建立新的模型上下文。",
  },
  {
    words: /content_filter|content_policy_violation/,
    status: 400,
    code: "protocol",
    message: "模型服务拦截了本次请求或回复，请调整内容后重试。",
  },
  {
    words: /tools_unsupported/,
    status: 404,
    code: "configuration",
    message: "这个模型不支持工具调用，不能读取和修改作品，请换一个模型。",
  },
  {
    words: /images_unsupported/,
    status: 404,
    code: "configuration",
    message: "当前模型不支持图片输入，请切换支持多模态的模型，或不带图片重新发送。",
  },
  {
    words: /region_unsupported/,
    status: 404,
    code: "configuration",
    message: "模型服务不向当前网络所在的地区开放，请换一个模型服务。",
  },
  {
    words: /upstream_stream_error|upstream_stream_incomplete/,
    code: "network",
    message: "模型流式连接中断，请稍后重试。",
  },
  {
    words: /context_length_exceeded/,
    statuses: /413/,
    status: 413,
    code: "configuration",
    message: "内容超出了模型的上下文或输出上限。请新建对话，或一次少读一些内容。",
    configAdvice: "也可以在模型设置里打开该模型的“高级配置”，填写实际的上下文长度和最大输出长度。",
  },
  {
    words: /model_not_found/,
    status: 404,
    code: "configuration",
    message: "模型服务没有这个模型",
    configAdvice: "，请核对模型 ID，或从可用模型列表中选择。",
  },
  {
    words: /leads to a web page/,
    code: "configuration",
    message: "这个地址返回的是网页，不是模型接口",
    configAdvice: "。请检查 Base URL（多数服务的地址以 /v1 结尾）和 API 类型。",
  },
  {
    words: /malformed_function_call/,
    status: 0,
    code: "protocol",
    message: "模型没能正确发出工具调用，请重试或换一个模型。",
  },
  {
    words: /repeating a tool call/,
    code: "protocol",
    message:
      "模型反复发出同样的工具调用，每次结果都一样，没有进展，运行已停止。已经完成的修改都保留着；请换一个模型，或把要求说得更具体后重试。",
  },
  {
    // Before the rule for 403, with which some relays answer.
    words: /insufficient_quota/,
    statuses: /402/,
    status: 402,
    code: "rate-limit",
    message: "模型服务的余额或额度不足",
    configAdvice: "，请充值、稍后重试，或换一个模型。",
  },
  {
    // Google answers a wrong key with 400 and the last of these.
    words: /unauthorized|api key|api_key_invalid/,
    statuses: /401|403/,
    code: "authentication",
    message: "认证失败",
    configAdvice: "，请检查该模型的 API Key。",
  },
  {
    words: /rate limit/,
    statuses: /429/,
    code: "rate-limit",
    message: "请求过于频繁或额度不足，请稍后重试。",
  },
  {
    statuses: /400|409|422/,
    code: "configuration",
    message: "模型服务拒绝了请求（HTTP <status>）",
    configAdvice: "，请核对模型 ID、API 类型和模型参数。",
  },
  {
    statuses: /404|405/,
    code: "configuration",
    message: "没有找到可用的模型接口（HTTP <status>）",
    configAdvice: "，请检查模型 ID、Base URL 和 API 类型。",
  },
  { statuses: /408|504/, code: "network", message: "模型请求超时，请稍后重试。" },
  { statuses: /^5/, code: "server", message: "模型服务暂时不可用，请稍后重试。" },
];

const HTTP_STATUS = /[1-5]\d\d/;
const PROTOCOL_WORDS = /sse|json|protocol/;
const NETWORK_WORDS =
  /network|fetch|timeout|timed out|abort|stream ended before a terminal response event/;

/** Takes a failed reply, or anything that was thrown. */
export function safeAgentMessageError(failure: unknown, model?: Endpoint): AppError {
  const isReply = typeof failure === "object" && failure !== null && "errorMessage" in failure;
  return safeKilnError(isReply ? failure.errorMessage : failure, model);
}

function safeKilnError(failure: unknown, model?: Endpoint): AppError {
  const thrown = failure instanceof Error ? failure.message : failure;
  const text = typeof thrown === "string" ? thrown : "";
  const lower = text.toLowerCase();
  return timeoutError(text) ?? serverError(lower, model) ?? otherError(lower, model);
}

function timeoutError(errorMessage: string): AppError | undefined {
  const timeout = modelRequestTimeout({ errorMessage });
  if (!timeout) return undefined;
  const message =
    timeout.phase === "first-content"
      ? `模型等待首段内容超过 ${timeout.window}，请稍后重试。`
      : `模型超过 ${timeout.window}没有返回新内容，请稍后重试。`;
  return { code: "network", message };
}

function serverError(text: string, model: Endpoint | undefined): AppError | undefined {
  const given = HTTP_STATUS.exec(text)?.[0] ?? "";
  const rule = SERVER_RULES.find(
    ({ words, statuses }) => words?.test(text) || statuses?.test(given),
  );
  if (!rule) return undefined;
  const message = rule.message.replace("<status>", given) + adviceOf(rule, model);
  const status = rule.status ?? Number(given);
  return { code: rule.code, message, ...(status > 0 && { status }) };
}

function adviceOf({ message, configAdvice = "" }: Rule, model: Endpoint | undefined): string {
  if (configAdvice === "" || !model?.managed) return configAdvice;
  return (message.endsWith("。") ? "" : "。") + MANAGED_ADVICE[model.managed.source];
}

function otherError(text: string, model: Endpoint | undefined): AppError {
  if (PROTOCOL_WORDS.test(text)) {
    return { code: "protocol", message: "模型服务返回了无法识别的流式响应。" };
  }
  if (NETWORK_WORDS.test(text)) {
    const message = model?.managed
      ? "无法连接模型服务，请检查网络后重试。"
      : connectionAdvice(model?.baseUrl ?? "");
    return { code: "network", message };
  }
  return { code: "server", message: "模型服务请求失败，请检查配置后重试。" };
}

function connectionAdvice(baseUrl: string): string {
  const endpoint = classifyModelEndpoint(baseUrl);
  if (endpoint === "loopback") {
    return "无法连接本机模型地址。真机上的 localhost/127.0.0.1 指向手机自身；请启动服务并改用手机可访问的地址。";
  }
  if (endpoint !== "cleartext") {
    return "无法连接模型服务。请检查网络、Base URL 和 HTTPS/TLS；Web 预览还需确认服务允许 CORS。";
  }
  return isLanModelEndpoint(baseUrl)
    ? "无法连接局域网 HTTP 服务。请确认手机和服务器在同一网络，并已允许本地网络访问。"
    : "无法连接该 HTTP 地址。公网请改用 HTTPS；局域网请填写内网 IP、主机名或 .local。";
}
