import type { HttpResponse } from "@/platform/platform";
import { readBodyStart } from "./body-start";
import {
  EMPTY_BALANCE,
  failureTexts,
  INVALID_KEY,
  KNOWN_PROVIDER_CODES,
  MODERATED,
  UNKNOWN_CODE,
} from "./failure-texts";
import { type JsonRecord, list, parsedJson, record, str } from "./json-values";

/** The body of a response broke off. */
export class MobileNetworkError extends Error {}

/** The body ended before the provider said that the reply was complete. */
export class MissingTerminalEventError extends Error {
  constructor() {
    super("Incomplete streaming protocol: missing terminal event");
  }
}

/** A refusal or failure that the provider reported, named by one of the known codes. */
export class MobileProviderError extends Error {
  constructor(code: string, status?: number) {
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

const PAYMENT_REQUIRED = 402;

export function failIfModerated(stopReason: unknown): void {
  if (MODERATION_WORDS.has(stopReason)) throw new MobileProviderError(MODERATED);
}

export async function readMobileProviderError(
  response: HttpResponse,
  signal: AbortSignal,
): Promise<MobileProviderError> {
  const body = await readBodyStart(response.body, signal);
  return mobileProviderError(parsedJson(body), response.status);
}

/** Reads an error body, or an error record of a stream. */
export function mobileProviderError(value: unknown, httpStatus?: number): MobileProviderError {
  const outer = record(value);
  const error = record(outer.error ?? record(outer.response).error ?? outer);
  const status = httpStatus ?? errorStatus(error.code);
  return new MobileProviderError(errorCode(error, status), status);
}

function errorStatus(code: unknown): number | undefined {
  const isStatus = typeof code === "number" && Number.isInteger(code) && code >= 400 && code <= 599;
  return isStatus ? code : undefined;
}

function errorCode(error: JsonRecord, status: number | undefined): string {
  // Qwen and Anthropic report an empty balance as HTTP 400; Anthropic's wording is all there is.
  const isOutOfCredit =
    error.code === "Arrearage" || /credit balance is too low/i.test(str(error.message));
  if (status === PAYMENT_REQUIRED || isOutOfCredit) return EMPTY_BALANCE;
  if (list(error.details).some((detail) => record(detail).reason === INVALID_KEY))
    return INVALID_KEY;
  const words = [error.code, error.type, error.status].map(str);
  if (words.some((word) => MODERATION_WORDS.has(word))) return MODERATED;
  return words.find((word) => KNOWN_PROVIDER_CODES.has(word)) ?? UNKNOWN_CODE;
}
