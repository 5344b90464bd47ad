import { readBodyStart } from "@/agent/transport/http/body-start";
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
      const response = await fetch(url, request);
      const { status, statusText, headers } = response;
      if ((status >= 200 && status <= 299) || !response.body) return response;
      const [peeked, body] = response.body.tee();
      hitLimit = isNonRetryableProviderLimit(await readBodyStart(peeked, request?.signal));
      return { status, statusText, headers, body };
    },
    classifyFailure: (message) => (hitLimit ? undefined : defaultFailureClassifier(message)),
  };
}
