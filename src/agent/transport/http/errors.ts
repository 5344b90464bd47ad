import type { HttpResponse } from "@/platform/platform";
import { anyOf } from "./any-of";
import {
  EMPTY_BALANCE,
  failureTexts,
  IMAGES_UNSUPPORTED,
  INVALID_KEY,
  KNOWN_PROVIDER_CODES,
  MALFORMED_CALL,
  MODEL_NOT_FOUND,
  MODERATED,
  REGION_UNSUPPORTED,
  TOKEN_LIMIT,
  TOOLS_UNSUPPORTED,
  UNKNOWN_CODE,
} from "./failure-texts";
import { type JsonRecord, list, num, parsedJson, record, str } from "./json-values";
import { readBodyStart } from "./response-body";

/** The body of a response broke off. */
export class MobileNetworkError extends Error {}

/** The body ended before the provider said that the reply was complete. */
export class MissingTerminalEventError extends Error {
  constructor() {
    super("Incomplete streaming protocol: missing terminal event");
  }
}

/** The address leads to a web page, as one without its "/v1" may. */
export class WebPageError extends Error {}

/** A refusal or failure that the provider reported, named by one of the known codes. */
export class MobileProviderError extends Error {
  constructor(
    code: string,
    status?: number,
    readonly retryAfterMs?: number,
  ) {
    super(failureTexts.provider(code, status));
  }
}

/** In an error's code or type, or as a stop reason: each provider has its own word. */
const MODERATION_WORDS =
  /^refusal$|sensitive|moderation|content_?filter|data_?inspection|censorship|RiskDetection/i;

/** Groq refuses a call that its model has made and that it can't read. */
const UNREADABLE_CALL = "tool_use_failed";

const PAYMENT_REQUIRED = 402;
const FORBIDDEN = 403;
const TOO_MANY_REQUESTS = 429;
const WEB_PAGE = /^\s*<(?:!doctype|html)/i;
/** By which a provider refuses what was sent, and not who sent it or how often. */
const REFUSED_REQUEST = [400, 404, 413, 422];
/** Some servers, such as Ollama, name each failure so. Beside a refusal it says nothing. */
const SERVER_FAULTS = ["api_error", "server_error", "internal_error"];

/** MiniMax answers every failure with HTTP 200 and a number of its own. The others are server faults. */
const MINIMAX_STATUSES: Readonly<Record<number, number>> = {
  1001: 504,
  1002: 429,
  1004: 401,
  1008: PAYMENT_REQUIRED,
  1039: 429,
  1041: 429,
  2013: 400,
  2049: 401,
};

// What providers have no common code for. Their wording is all there is.

/** A busy or broken server that asks for patience has refused nothing, whatever its words speak of. */
const TEMPORARY = anyOf("time.?out|timed out|try again|retry (?:in|after|later)|稍后");

const LACKS_SUPPORT_FOR = "(?:not|n.t|found that) support";

/** By status 401, 403 or 500 too: relays pass a refusal on with any. The first that fits applies. */
const CAUSES: readonly (readonly [words: RegExp, code: string])[] = [
  [
    anyOf(
      "(?:balance|credit|quota) is (?:too low|insufficient|not enough)",
      "insufficient.?(?:balance|credit|fund|user.quota)",
      "overdue balance|free tier .{0,40}exhausted",
      "(?:have any|used all available) credits",
      "余额不足|额度不足|额度已用尽|扣费额度失败|欠费",
    ),
    EMPTY_BALANCE,
  ],
  [
    anyOf(
      "content exists risk",
      "considered high risk",
      "(?:sensitive|inappropriate|unsafe) (?:content|information|words)",
      "new_sensitive",
      "content (?:filtering|management) policy",
      // Not an account that was closed for it.
      "(?:content|request|prompt|flagged)\\b.{0,40} violat\\w+ .{0,20}usage (?:guidelines|polic)",
      "(?:input|prompt) was flagged",
      "敏感(?:内容|信息|词)|违规内容",
    ),
    MODERATED,
  ],
  [anyOf("\\b(?:country|region|location)\\b.{0,40}\\bnot supported"), REGION_UNSUPPORTED],
  [
    anyOf(
      `${LACKS_SUPPORT_FOR} (?:tools|tool use|tool calling|function calling)\\b(?! with)`,
      "(?:tools?|(?:tool|function) calls?|(?:tool|function) calling)`? (?:is|are) not (?:supported|enabled)",
      "不支持.{0,4}(?:工具|函数)",
      // vLLM and llama.cpp, when they were started without it.
      "tool choice requires|tools param requires",
    ),
    TOOLS_UNSUPPORTED,
  ],
  [
    anyOf(
      "(?:variant|type:?|value:|content type\\.) [`']?(?:image_url|input_image)",
      `${LACKS_SUPPORT_FOR} (?:images|image inputs?|vision)\\b(?! (?:larger|over|with))`,
      "image (?:inputs?|input modality) (?:is|are) not (?:supported|enabled)",
      "不支持(?:图片|图像|视觉)(?!.{0,2}格式)",
      "required for image input",
      "not a (?:multimodal model|VLM)",
      "at most 0 image",
    ),
    IMAGES_UNSUPPORTED,
  ],
  [anyOf("无可用渠道|no available channel"), MODEL_NOT_FOUND],
];

// Only in a refusal of what was sent.
const UNKNOWN_MODEL = anyOf(
  "\\bmodels?\\b.{0,200}\\b(?:not exist|not found|decommissioned)\\b",
  "not found the model|not activated the model",
  "not a valid model|\\b(?:invalid|unknown) model\\b(?! param)",
  "^model: |模型不存在",
);
const TOO_MANY_TOKENS = anyOf(
  "context.?(?:length|window|size)",
  "(?:prompt|input|request)\\b.{0,40}\\btoo (?:long|large)",
  "input (?:token count|length)|maximum prompt length|exceed max message tokens|超长",
  "token limit|max_seq_len|max_(?:completion_|output_)?tokens|maxOutputTokens",
);
const UNSUPPORTED = /not supported/i;

export function failIfModerated(stopReason: unknown): void {
  if (MODERATION_WORDS.test(str(stopReason))) throw new MobileProviderError(MODERATED);
}

export async function readMobileProviderError(
  response: HttpResponse,
  signal: AbortSignal,
): Promise<MobileProviderError | WebPageError> {
  const body = await readBodyStart(response.body, signal);
  const isPage = WEB_PAGE.test(body);
  // A firewall's page says nothing about the key.
  if (response.status === FORBIDDEN && isPage) return new WebPageError();
  const error = parsedJson(body) ?? (isPage ? undefined : { message: body });
  return mobileProviderError(error, response.status, retryAfterMs(response));
}

/** Only seconds: the phone's clock may differ from the server's. */
function retryAfterMs({ headers }: HttpResponse): number | undefined {
  const seconds = headers.get("retry-after")?.trim() ?? "";
  return /^\d+(?:\.\d+)?$/.test(seconds) ? Number(seconds) * 1000 : undefined;
}

/** Whether a record of a stream tells of a failure. MiniMax does so in a field of its own. */
export function isErrorRecord({ error, type, base_resp }: JsonRecord): boolean {
  const isNamed = type === "error" || type === "response.failed";
  return Boolean(error) || isNamed || num(record(base_resp).status_code) !== 0;
}

/** Reads an error body, or an error record of a stream. Google may put either into a list. */
export function mobileProviderError(
  value: unknown,
  httpStatus?: number,
  retryAfterMs?: number,
): MobileProviderError {
  const outer = record(list(value)[0] ?? value);
  const given = outer.error ?? record(outer.response).error ?? outer.base_resp ?? outer;
  const error = typeof given === "string" ? { message: given } : record(given);
  const status = httpStatus ?? errorStatus(error);
  return new MobileProviderError(errorCode(error, status), status, retryAfterMs);
}

function errorStatus({ code, status_code }: JsonRecord): number | undefined {
  if (num(status_code) !== 0) return MINIMAX_STATUSES[num(status_code)] ?? 500;
  const isStatus = typeof code === "number" && Number.isInteger(code) && code >= 400 && code <= 599;
  return isStatus ? code : undefined;
}

function errorCode(error: JsonRecord, status: number | undefined): string {
  // OpenRouter quotes the provider that it has asked.
  const message = [error.message ?? error.detail ?? error.status_msg, record(error.metadata).raw]
    .map(str)
    .join("\n");
  if (status === PAYMENT_REQUIRED || error.code === "Arrearage") return EMPTY_BALANCE;
  if (list(error.details).some((detail) => record(detail).reason === INVALID_KEY))
    return INVALID_KEY;
  const words = [error.code, error.type, error.status].map(str);
  if (words.includes(UNREADABLE_CALL)) return MALFORMED_CALL;
  const isBusy = status !== undefined && (status === TOO_MANY_REQUESTS || status >= 500);
  const isTemporary = isBusy && TEMPORARY.test([message, ...words].join("\n"));
  const cause = isTemporary ? undefined : refusedFor(message, words);
  if (cause !== undefined) return cause;
  const isRefusal = status !== undefined && REFUSED_REQUEST.includes(status);
  const known = words.find(
    (word) => KNOWN_PROVIDER_CODES.has(word) && !(isRefusal && SERVER_FAULTS.includes(word)),
  );
  if (known !== undefined) return known;
  return (isRefusal || status === undefined ? refusalCode(message) : undefined) ?? UNKNOWN_CODE;
}

function refusedFor(message: string, words: readonly string[]): string | undefined {
  if (words.some((word) => MODERATION_WORDS.test(word))) return MODERATED;
  return CAUSES.find(([wording]) => wording.test(message))?.[1];
}

function refusalCode(message: string): string | undefined {
  if (UNKNOWN_MODEL.test(message)) return MODEL_NOT_FOUND;
  return TOO_MANY_TOKENS.test(message) && !UNSUPPORTED.test(message) ? TOKEN_LIMIT : undefined;
}
