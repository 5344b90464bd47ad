import type { WebSearchProviderId } from "./providers";

export interface WebSearchRequest {
  readonly query: string;
  readonly count: number;
  /** What the author asked, which helps the provider to rank. */
  readonly question?: string;
}

export interface WebSearchHit {
  readonly title: string;
  readonly url: string;
  readonly snippet: string;
  readonly summary: string;
  readonly siteName?: string;
  readonly publishedAt?: string;
  readonly score?: number;
  readonly authority?: number;
}

export interface WebPageRequest {
  readonly url: string;
}

export interface WebPage {
  readonly title: string;
  /** The one that was asked for. */
  readonly url: string;
  readonly content: string;
}

export interface WebPageExcerpt extends WebPage {
  /** The code points of the whole page, of which `content` is the start. */
  readonly totalChars: number;
}

/** Where a call stands in its run's budget. */
export interface WebCallCount {
  readonly cached: boolean;
  readonly callIndex: number;
  readonly callLimit: number;
}

export interface WebSearchTestRequest {
  readonly providerId: WebSearchProviderId;
  /** A typed key, tested without being saved; by default the saved one. */
  readonly apiKey?: string;
  readonly query?: string;
}

export interface WebSearchTestResult {
  readonly resultCount: number;
  readonly elapsedMs: number;
  readonly samples: readonly Pick<WebSearchHit, "title" | "url" | "siteName">[];
}
