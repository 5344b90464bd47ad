import type { HttpResponse } from "@/platform/platform";
import {
  EMPTY_BALANCE,
  failureTexts,
  INVALID_KEY,
  KNOWN_PROVIDER_CODES,
  MALFORMED_CALL,
  MODEL_NOT_FOUND,
  MODERATED,
  TOKEN_LIMIT,
  UNKNOWN_CODE,
} from "./failure-texts";
import { type JsonRecord, list, parsedJson, record, str } from "./json-values";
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

/** As an error code or a stop reason: OpenAI's, Zhipu's, Qwen's and Anthropic's word. */
const MODERATION_WORDS: ReadonlySet<unknown> = new Set([
  MODERATED,
  "sensitive",
  "data_inspection_failed",
  "refusal",
]);

/** Groq refuses a call that its model has made and that it can't read. */
const UNREADABLE_CALL = "tool_use_failed";

const PAYMENT_REQUIRED = 402;
/** By which a provider refuses what was sent, and not who sent it or how often. */
const REFUSED_REQUEST = [400, 404, 413, 422];

// What providers have no common code for. Their wording is all there is.
const OUT_OF_CREDIT = /credit balance is too low|insufficient.?balance|余额不足|欠费/i;
const UNKNOWN_MODEL =
  /\bmodels?\b.{0,200}\b(?:not exist|not found)\b|not a valid model|^model: |模型不存在/i;
const TOO_MANY_TOKENS =
  /context.?(?:length|window|size)|(?:prompt|input|request)\b.{0,40}\btoo (?:long|large)|input (?:token count|length)|token limit|max_(?:completion_|output_)?tokens|maxOutputTokens/i;
const UNSUPPORTED = /not supported/i;

export function failIfModerated(stopReason: unknown): void {
  if (MODERATION_WORDS.has(stopReason)) throw new MobileProviderError(MODERATED);
}

export async function readMobileProviderError(
  response: HttpResponse,
  signal: AbortSignal,
): Promise<MobileProviderError> {
  const body = await readBodyStart(response.body, signal);
  return mobileProviderError(parsedJson(body), response.status, retryAfterMs(response));
}

/** Only seconds: the phone's clock may differ from the server's. */
function retryAfterMs({ headers }: HttpResponse): number | undefined {
  const seconds = headers.get("retry-after")?.trim() ?? "";
  return /^\d+(?:\.\d+)?$/.test(seconds) ? Number(seconds) * 1000 : undefined;
}

/** Reads an error body, or an error record of a stream. */
export function mobileProviderError(
  value: unknown,
  httpStatus?: number,
  retryAfterMs?: number,
): MobileProviderError {
  const outer = record(value);
  const given = outer.error ?? record(outer.response).error ?? outer;
  const error = typeof given === "string" ? { message: given } : record(given);
  const status = httpStatus ?? errorStatus(error.code);
  return new MobileProviderError(errorCode(error, status), status, retryAfterMs);
}

function errorStatus(code: unknown): number | undefined {
  const isStatus = typeof code === "number" && Number.isInteger(code) && code >= 400 && code <= 599;
  return isStatus ? code : undefined;
}

function errorCode(error: JsonRecord, status: number | undefined): string {
  const message = str(error.message);
  const isOutOfCredit = error.code === "Arrearage" || OUT_OF_CREDIT.test(message);
  if (status === PAYMENT_REQUIRED || isOutOfCredit) return EMPTY_BALANCE;
  if (list(error.details).some((detail) => record(detail).reason === INVALID_KEY))
    return INVALID_KEY;
  const words = [error.code, error.type, error.status].map(str);
  if (words.some((word) => MODERATION_WORDS.has(word))) return MODERATED;
  if (words.includes(UNREADABLE_CALL)) return MALFORMED_CALL;
  const known = words.find((word) => KNOWN_PROVIDER_CODES.has(word));
  return known ?? refusalCode(message, status) ?? UNKNOWN_CODE;
}

function refusalCode(message: string, status: number | undefined): string | undefined {
  if (status !== undefined && !REFUSED_REQUEST.includes(status)) return undefined;
  if (UNKNOWN_MODEL.test(message)) return MODEL_NOT_FOUND;
  return TOO_MANY_TOKENS.test(message) && !UNSUPPORTED.test(message) ? TOKEN_LIMIT : undefined;
}
