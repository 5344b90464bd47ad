import { WebSearchProviderError } from "@/domain/web-search/failures";
import type { Clock, HttpFetch, HttpResponse } from "@/platform/platform";
import { discardBody, readLimitedResponse } from "@/services/models/limited-response";
import { jsonIn } from "@/storage/files/validated-json";
import { createAbortError } from "./cancellation";

/** What one attempt of a call needs. */
export interface WebSearchCallContext {
  readonly apiKey: string;
  readonly baseUrl: string;
  readonly fetch: HttpFetch;
  readonly clock: Clock;
  readonly signal: AbortSignal;
}

interface PostOptions {
  readonly limitBytes: number;
  /** For the statuses that mean something else at this path. */
  statusFailure?(status: number): WebSearchProviderError | undefined;
}

export const MAX_PAUSE_MS = 10_000;

/** Exactly one request. Fails with a `WebSearchProviderError`, or an abort when the signal fired. */
export async function postJson(
  path: string,
  body: object,
  { apiKey, baseUrl, fetch, clock, signal }: WebSearchCallContext,
  { limitBytes, statusFailure }: PostOptions,
): Promise<unknown> {
  const failTransport = (): never => {
    throw signal.aborted ? createAbortError() : new WebSearchProviderError("unavailable", true);
  };
  const response = await fetch(baseUrl.replace(/\/+$/, "") + path, {
    method: "POST",
    headers: {
      Authorization: `Bearer ${apiKey}`,
      "Content-Type": "application/json",
      Accept: "application/json",
    },
    body: JSON.stringify(body),
    signal,
  }).catch(failTransport);
  if (response.status < 200 || response.status > 299) {
    discardBody(response.body);
    throw statusFailure?.(response.status) ?? failureFor(response, clock.now());
  }
  const text = await readLimitedResponse(response, limitBytes, signal).catch(failTransport);
  const reply = text === null ? undefined : jsonIn(text);
  if (reply === undefined) throw new WebSearchProviderError("invalid_response");
  return reply;
}

function failureFor({ status, headers }: HttpResponse, now: number): WebSearchProviderError {
  switch (status) {
    case 401:
      return new WebSearchProviderError("auth");
    case 402:
      return new WebSearchProviderError("balance");
    case 400:
    case 413:
      return new WebSearchProviderError("bad_request");
    case 429:
      return new WebSearchProviderError("rate_limit", true, retryAfterMs(headers, now));
    case 408:
    case 504:
      return new WebSearchProviderError("timeout", true);
    default:
      return new WebSearchProviderError("unavailable", status >= 500);
  }
}

/** The header holds either seconds or a date. */
function retryAfterMs(headers: Headers, now: number): number | undefined {
  const text = headers.get("retry-after")?.trim();
  if (!text) return undefined;
  const seconds = Number(text);
  const wait = Number.isNaN(seconds) ? Date.parse(text) - now : seconds * 1000;
  return Number.isFinite(wait) && wait >= 0 ? Math.min(Math.round(wait), MAX_PAUSE_MS) : undefined;
}
