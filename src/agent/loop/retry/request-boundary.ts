import { peekRefusal } from "@/agent/transport/http/response-body";
import type { HttpFetch } from "@/platform/platform";
import {
  defaultFailureClassifier,
  type FailureClassifier,
  isNonRetryableProviderLimit,
} from "./classification";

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
