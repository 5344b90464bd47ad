const WEB_SEARCH_FAILURE_KINDS = [
  "auth",
  "balance",
  "rate_limit",
  "timeout",
  "bad_request",
  "unavailable",
  "invalid_response",
  "blocked",
  "no_content",
] as const;
export type WebSearchFailureKind = (typeof WEB_SEARCH_FAILURE_KINDS)[number];

/** It has no cause: the device's own errors can quote the request's headers, and so the key. */
export class WebSearchProviderError extends Error {
  override readonly name = "WebSearchProviderError";

  constructor(
    readonly kind: WebSearchFailureKind,
    readonly retryable = false,
    /** The wait that the provider asked for. */
    readonly retryAfterMs?: number,
  ) {
    super(kind);
  }
}

export class WebSearchLimitError extends Error {
  override readonly name = "WebSearchLimitError";

  constructor(readonly callLimit: number) {
    super(`web search limit of ${callLimit} calls reached`);
  }
}

export function webSearchFailureKind(failure: unknown): WebSearchFailureKind | undefined {
  return failure instanceof WebSearchProviderError ? failure.kind : undefined;
}
