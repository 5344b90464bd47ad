// Failures are told apart by their text: the transport's own, or the body of a provider's refusal.
import { anyOf } from "@/agent/transport/http/any-of";
import {
  EMPTY_BALANCE,
  IMAGES_UNSUPPORTED,
  MODEL_NOT_FOUND,
  MODERATED,
  REGION_UNSUPPORTED,
  TOKEN_LIMIT,
  TOOLS_UNSUPPORTED,
} from "@/agent/transport/http/failure-texts";
import { peekRefusal } from "@/agent/transport/http/response-body";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import type { HttpFetch } from "@/platform/platform";

/** The reason for trying a failed reply again, or nothing when that would be of no use. */
export type FailureClassifier = (message: AssistantMessage) => string | undefined;

const NON_RETRYABLE_LIMIT_PATTERNS = anyOf(
  "GoUsageLimitError",
  "FreeUsageLimitError",
  "Monthly usage limit reached",
  "available balance",
  EMPTY_BALANCE,
  "out of budget",
  "quota exceeded",
  "billing",
);

/** The same request would be refused again, whatever the status. */
const BLOCKED_PATTERNS = anyOf(
  MODERATED,
  "content_policy_violation",
  "upstream_context_unknown",
  TOKEN_LIMIT,
  `${MODEL_NOT_FOUND}(?! \\(HTTP 5)`, // a relay may lack a channel for a moment
  TOOLS_UNSUPPORTED,
  IMAGES_UNSUPPORTED,
  REGION_UNSUPPORTED,
);

const RETRYABLE_FAILURE_PATTERNS = anyOf(
  "overloaded",
  "rate.?limit",
  "too many requests",
  "429",
  "408",
  "500",
  "502",
  "503",
  "504",
  "524",
  "service.?unavailable",
  "server.?error",
  "internal.?error",
  "provider.?returned.?error",
  "exceeded request buffer limit while retrying upstream",
  "network.?error",
  "connection.?error",
  "connection.?refused",
  "connection.?lost",
  "other side closed",
  "fetch failed",
  "getaddrinfo",
  "ENOTFOUND",
  "EAI_AGAIN",
  "upstream.?connect",
  "reset before headers",
  "socket hang up",
  "socket connection was closed",
  "timed? out",
  "timeout",
  "terminated",
  "websocket.?closed",
  "websocket.?error",
  "ended without",
  "stream ended before message_stop",
  "stream ended before a terminal response event",
  "http2 request did not get a response",
  "retry delay",
  "you can retry your request",
  "try your request again",
  "please retry your request",
  "ResourceExhausted",
  "RESOURCE_EXHAUSTED",
  "UNAVAILABLE",
  "upstream_routes_busy",
  "upstream_stream_(?:error|incomplete)",
  "api_error",
  "DEADLINE_EXCEEDED",
  "malformed_function_call",
  // From `createDiagnosticFetch`.
  "quillmere fetch (?:remote|loopback|cleartext)",
);

const UPSTREAM_TIMEOUT = /upstream_(?:startup_)?timeout/;

export interface RetryRequestBoundary {
  readonly fetch: HttpFetch;
  readonly classifyFailure: FailureClassifier;
}

/**
 * Tells a used-up balance from a rate limit, which may share a status: only the body says which it
 * is, and the transport quotes no body. One boundary serves one run, a request at a time.
 */
export function createRetryRequestBoundary(fetch: HttpFetch): RetryRequestBoundary {
  let hitLimit = false;
  return {
    async fetch(url, request) {
      hitLimit = false;
      const { text, response } = await peekRefusal(await fetch(url, request), request?.signal);
      hitLimit = isNonRetryableProviderLimit(text);
      return response;
    },
    classifyFailure: (message) => (hitLimit ? undefined : defaultFailureClassifier(message)),
  };
}

export function defaultFailureClassifier(message: AssistantMessage): string | undefined {
  return isRetryableAssistantError(message) ? safeAgentMessageError(message).message : undefined;
}

export function isRetryableAssistantError({
  stopReason,
  errorMessage = "",
}: AssistantMessage): boolean {
  if (stopReason !== "error") return false;
  if (isNonRetryableProviderLimit(errorMessage)) return false;
  return !BLOCKED_PATTERNS.test(errorMessage) && RETRYABLE_FAILURE_PATTERNS.test(errorMessage);
}

export function isNonRetryableProviderLimit(text: string): boolean {
  return NON_RETRYABLE_LIMIT_PATTERNS.test(text);
}

/** The official site has waited for its sources, and has tried each of them itself. */
export function isUpstreamTimeout({ errorMessage = "" }: AssistantMessage): boolean {
  return UPSTREAM_TIMEOUT.test(errorMessage);
}
