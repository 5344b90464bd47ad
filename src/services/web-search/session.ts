import type { WebSearchSession } from "@/agent/web-search/session";
import type { WebSearchPort } from "@/agent/writing/session/services";
import { oneLine } from "@/domain/core/text/one-line";
import { subagentsNeedWebSearch } from "@/domain/teams/members";
import { NamedAddresses } from "@/domain/web-search/named-addresses";
import { type WebSearchProviderId, webSearchProvider } from "@/domain/web-search/providers";
import { excerptOf } from "@/domain/web-search/result-texts";
import type { WebPageExcerpt, WebSearchHit } from "@/domain/web-search/results";
import type { Clock, HttpFetch } from "@/platform/platform";
import { type AttemptPolicy, createAttemptRunner } from "./attempts";
import { createCallBudget } from "./call-budget";
import type { Sleep } from "./cancellation";
import { webFetchAvailable, webSearchClient } from "./clients";
import { type WebSearchRateLimiter, webSearchLimiterKey } from "./rate-limiter";

export interface WebSearchRuntime {
  readonly config: WebSearchRuntimeConfig;
  readonly apiKey: string;
}

export interface WebSearchRuntimeConfig {
  readonly providerId: WebSearchProviderId;
  readonly baseUrl: string;
  readonly maxResults: number;
  readonly perRunCallLimit: number;
}

/** What all sessions of the app share. */
export interface WebSearchEnvironment {
  readonly fetch: HttpFetch;
  readonly clock: Clock;
  readonly limiter: WebSearchRateLimiter;
  readonly sleep: Sleep;
  /** From 0 up to, but not including, 1. */
  random(): number;
}

export const SEARCH_TIMEOUT_MS = 20_000;

const SCHEDULES = {
  search: { timeoutMs: SEARCH_TIMEOUT_MS, retryDelays: [1000, 3000] },
  fetch: { timeoutMs: 30_000, retryDelays: [1000] },
};

/** Opens the web search of each run, with the settings of that moment. */
export function createWebSearchPort(
  resolveRuntime: () => Promise<WebSearchRuntime | undefined>,
  environment: WebSearchEnvironment,
): WebSearchPort {
  return {
    /** Never fails: without usable settings the run goes without web tools. */
    async openRunWebSearch({ webSearchEnabled: mainEnabled = false, team, authorTexts, signal }) {
      // A member of the team may search although the main agent may not.
      const isWanted = mainEnabled || subagentsNeedWebSearch(team?.definitions);
      const runtime = isWanted ? await resolveRuntime().catch(() => undefined) : undefined;
      if (!runtime) return {};
      const session = createWebSearchSession(runtime, environment, signal, authorTexts);
      return { session, mainSession: mainEnabled ? session : undefined };
    },
  };
}

/** Its two caches end with the run; until then a repeated call costs neither budget nor money. */
export function createWebSearchSession(
  { config, apiKey }: WebSearchRuntime,
  { fetch, clock, ...pacing }: WebSearchEnvironment,
  sessionSignal?: AbortSignal,
  authorTexts: readonly string[] = [],
): WebSearchSession {
  const { providerId, baseUrl } = config;
  const { maxResultsCap, fetchUrlMaxChars } = webSearchProvider(providerId);
  const client = webSearchClient(providerId);
  const reader = webFetchAvailable(providerId) ? client.fetch : undefined;
  const connection = { apiKey, baseUrl, fetch, clock };
  const attempt = createAttemptRunner({ connection, ...pacing, signal: sessionSignal });
  const budget = createCallBudget(config.perRunCallLimit);
  const searches = new Map<string, Promise<readonly WebSearchHit[]>>();
  const pages = new Map<string, Promise<WebPageExcerpt>>();
  const named = new NamedAddresses(authorTexts);
  const policy = (kind: keyof typeof SCHEDULES, qps: number): AttemptPolicy => ({
    limiterKey: webSearchLimiterKey(providerId, apiKey, kind),
    qps,
    ...SCHEDULES[kind],
  });

  return {
    providerId,
    maxResults: Math.min(config.maxResults, maxResultsCap),
    queryHint: client.queryHint,
    canFetch: reader !== undefined,
    fetchUrlMaxChars,
    isNamed: (address) => named.has(address),
    addAuthorText: (text) => named.add(text),

    async search(request, signal) {
      const cacheKey = `${oneLine(request.query).toLowerCase()}|${request.count}`;
      const start = () =>
        attempt(
          policy("search", client.maxQps),
          async (context) => (await client.search(request, context)).slice(0, request.count),
          signal,
        );
      const { value: hits, ...count } = await budget.counted(searches, cacheKey, start, signal);
      if (!count.cached) for (const { url } of hits) named.add(url);
      return { hits, ...count };
    },

    async fetchPage(request, signal) {
      if (!reader) throw new Error("This search provider cannot read pages.");
      const start = () =>
        attempt(
          policy("fetch", reader.maxQps),
          async (context) => excerptOf(await reader.page(request, context)),
          signal,
        );
      const { value: page, ...count } = await budget.counted(pages, request.url, start, signal);
      if (!count.cached) named.addPage(page.url, page.content);
      return { page, ...count };
    },
  };
}
