import type { WebSearchProviderId } from "@/domain/web-search/providers";
import type {
  WebPage,
  WebPageRequest,
  WebSearchHit,
  WebSearchRequest,
} from "@/domain/web-search/results";
import type { WebSearchCallContext } from "./post-json";

/** One provider's wire format. A call is one request: it neither waits, retries nor caches. */
export interface WebSearchClient {
  readonly id: WebSearchProviderId;
  /** Requests a second that one key may start. */
  readonly maxQps: number;
  readonly queryHint: string;
  search(
    request: WebSearchRequest,
    context: WebSearchCallContext,
  ): Promise<readonly WebSearchHit[]>;
  readonly fetch?: WebPageFetcher;
}

export interface WebPageFetcher {
  readonly maxQps: number;
  page(request: WebPageRequest, context: WebSearchCallContext): Promise<WebPage>;
}
