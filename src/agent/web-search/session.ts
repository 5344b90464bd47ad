import type { WebSearchProviderId } from "@/domain/web-search/providers";
import type {
  WebCallCount,
  WebPageExcerpt,
  WebPageRequest,
  WebSearchHit,
  WebSearchRequest,
} from "@/domain/web-search/results";

/**
 * The web access of one run; all its agents share its budget and caches. A call fails with a
 * `WebSearchProviderError`, a `WebSearchLimitError` or an abort.
 */
export interface WebSearchSession {
  readonly providerId: WebSearchProviderId;
  readonly maxResults: number;
  /** Tells the model the provider's query syntax. */
  readonly queryHint: string;
  readonly canFetch: boolean;
  readonly fetchUrlMaxChars: number;
  /** Whether the author, a search or a page has named the address. */
  isNamed(address: string): boolean;
  /** What the author says during the run may name further addresses. */
  addAuthorText(text: string): void;
  search(
    request: WebSearchRequest,
    signal?: AbortSignal,
  ): Promise<WebCallCount & { readonly hits: readonly WebSearchHit[] }>;
  fetchPage(
    request: WebPageRequest,
    signal?: AbortSignal,
  ): Promise<WebCallCount & { readonly page: WebPageExcerpt }>;
}
