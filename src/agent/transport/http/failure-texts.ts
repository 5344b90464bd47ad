// Every `errorMessage` that a failed request can end with. The turn retries and the mapping to the
// author's texts match on them, so they are exact. None quotes a provider, who may echo the key.

export type RequestPhase = "configuration" | "network" | "protocol";

export const failureTexts = {
  aborted: "aborted",
  overallTimeout: "network timeout",
  firstContentTimeout: (ms: number) => `Model first-content timeout (${ms} ms)`,
  idleTimeout: (ms: number) => `Model idle timeout (${ms} ms)`,
  provider: (code: string, status?: number) =>
    `Model provider error: ${code}${status === undefined ? "" : ` (HTTP ${status})`}`,
  endedEarly: "network error: stream ended before a terminal response event (protocol)",
  webPage: "Model configuration error: the address leads to a web page",
  inPhase: (phase: RequestPhase) => `Model ${phase} error`,
  missingApiKey: "Model configuration error: missing API key",
  httpStatus: (status: number) => `Model request failed (HTTP ${status})`,
  sameCalls: "Model kept repeating a tool call without effect",
} as const;

/** The code of a request or reply that was moderated, whatever the provider calls it. */
export const MODERATED = "content_filter";
/** The code of an empty balance, whatever the provider calls it. */
export const EMPTY_BALANCE = "insufficient_quota";
/** Google refuses a wrong key with HTTP 400, and says why only in the error's details. */
export const INVALID_KEY = "API_KEY_INVALID";
/** The code of a request or reply that is longer than the model allows. */
export const TOKEN_LIMIT = "context_length_exceeded";
export const MODEL_NOT_FOUND = "model_not_found";
/** The model has tried to call a tool and made no call that its provider could send. */
export const MALFORMED_CALL = "malformed_function_call";
export const TOOLS_UNSUPPORTED = "tools_unsupported";
export const IMAGES_UNSUPPORTED = "images_unsupported";
export const REGION_UNSUPPORTED = "region_unsupported";
/** Stands for every code that is not known. */
export const UNKNOWN_CODE = "stream failure";

export const KNOWN_PROVIDER_CODES: ReadonlySet<string> = new Set([
  // The official site's gateway.
  "upstream_startup_timeout",
  "upstream_timeout",
  "upstream_routes_busy",
  "upstream_context_unknown",
  "upstream_stream_error",
  "upstream_stream_incomplete",
  // OpenAI and Anthropic.
  EMPTY_BALANCE,
  MODERATED,
  TOKEN_LIMIT,
  MODEL_NOT_FOUND,
  "content_policy_violation",
  "rate_limit_exceeded",
  "overloaded_error",
  "server_error",
  "internal_error",
  "api_error",
  // Google.
  "RESOURCE_EXHAUSTED",
  "UNAVAILABLE",
  "DEADLINE_EXCEEDED",
]);
