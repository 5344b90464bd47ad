import { type AppErrorCode, QuillmereError } from "@/domain/core/app-error";
import { type WebSearchFailureKind, webSearchFailureKind } from "@/domain/web-search/failures";
import type { WebSearchProviderId } from "@/domain/web-search/providers";
import { clippedSource } from "@/domain/web-search/result-texts";
import type { WebSearchTestResult } from "@/domain/web-search/results";
import type { Platform } from "@/platform/platform";
import { withTimeout } from "./attempts";
import { webSearchClient } from "./clients";
import { SEARCH_TIMEOUT_MS } from "./session";

export interface WebSearchProviderTester {
  test(request: {
    readonly providerId: WebSearchProviderId;
    readonly baseUrl: string;
    readonly apiKey: string;
    readonly query: string;
  }): Promise<WebSearchTestResult>;
}

const SAMPLE_COUNT = 3;

const TEST_FAILURES: Partial<Record<WebSearchFailureKind, readonly [AppErrorCode, string]>> = {
  auth: ["authentication", "联网搜索密钥无效或已失效，请检查后重试。"],
  balance: ["server", "联网搜索服务余额不足，请充值后重试。"],
  rate_limit: ["rate-limit", "联网搜索请求过于频繁，请稍后再试。"],
  timeout: ["network", "联网搜索请求超时，请检查网络后重试。"],
  bad_request: ["protocol", "搜索请求被服务拒绝，请稍后重试。"],
  invalid_response: ["protocol", "联网搜索服务返回了无法识别的内容，请稍后重试。"],
};

/** Tests a key by one real search, without the limiter, a budget or a retry. */
export function createWebSearchProviderTester(
  { fetch, clock }: Pick<Platform, "fetch" | "clock">,
  { timeoutMs = SEARCH_TIMEOUT_MS } = {},
): WebSearchProviderTester {
  return {
    async test({ providerId, baseUrl, apiKey, query }) {
      const start = clock.elapsed();
      const hits = await withTimeout(timeoutMs, undefined, (signal) =>
        webSearchClient(providerId).search(
          { query, count: SAMPLE_COUNT },
          { apiKey, baseUrl, fetch, clock, signal },
        ),
      );
      return {
        resultCount: hits.length,
        elapsedMs: clock.elapsed() - start,
        samples: hits.slice(0, SAMPLE_COUNT).map(clippedSource),
      };
    },
  };
}

export function webSearchTestFailure(cause: unknown): QuillmereError {
  if (cause instanceof QuillmereError) return cause;
  const known = TEST_FAILURES[webSearchFailureKind(cause) ?? "unavailable"];
  const [code, message] = known ?? ["server", "联网搜索服务暂时不可用，请稍后再试。"];
  return new QuillmereError(code, message, { cause });
}
