import { type WebSearchProviderId, webSearchProvider } from "@/domain/web-search/providers";
import type { WebSearchClient } from "./client";
import { deepSeekWebSearchClient } from "./deepseek";

const WEB_SEARCH_CLIENTS: Readonly<Record<WebSearchProviderId, WebSearchClient>> = {
  deepseek: deepSeekWebSearchClient,
};

export function webSearchClient(id: WebSearchProviderId): WebSearchClient {
  return WEB_SEARCH_CLIENTS[id];
}

export function webFetchAvailable(id: WebSearchProviderId): boolean {
  return webSearchProvider(id).supportsFetch && webSearchClient(id).fetch !== undefined;
}
