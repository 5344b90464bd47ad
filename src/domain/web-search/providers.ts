import * as v from "valibot";

/** In the order in which they are shown. */
export const WEB_SEARCH_PROVIDER_IDS = ["deepseek"] as const;
export const WebSearchProviderIdSchema = v.picklist(WEB_SEARCH_PROVIDER_IDS);
export type WebSearchProviderId = (typeof WEB_SEARCH_PROVIDER_IDS)[number];

export const DEFAULT_WEB_SEARCH_PROVIDER_ID: WebSearchProviderId = "deepseek";

export interface WebSearchProviderDescriptor {
  readonly id: WebSearchProviderId;
  readonly defaultBaseUrl: string;
  readonly maxResultsCap: number;
  readonly defaultMaxResults: number;
  /** In code points. */
  readonly queryMaxChars: number;
  readonly supportsFetch: boolean;
  readonly fetchUrlMaxChars: number;
  readonly keyImport?: WebSearchKeyImportRule;
}

/** Which models may lend their key: a relay's key must not be sent to the provider itself. */
export interface WebSearchKeyImportRule {
  readonly modelProviders: readonly string[];
  readonly baseUrlHosts: readonly string[];
}

export const DEEPSEEK_API_HOST = "api.deepseek.com";

const WEB_SEARCH_PROVIDERS: Readonly<Record<WebSearchProviderId, WebSearchProviderDescriptor>> = {
  deepseek: {
    id: "deepseek",
    defaultBaseUrl: `https://${DEEPSEEK_API_HOST}`,
    maxResultsCap: 20,
    defaultMaxResults: 8,
    queryMaxChars: 128,
    supportsFetch: true,
    fetchUrlMaxChars: 8192,
    keyImport: { modelProviders: ["deepseek"], baseUrlHosts: [DEEPSEEK_API_HOST] },
  },
};

export function webSearchProvider(id: WebSearchProviderId): WebSearchProviderDescriptor {
  return WEB_SEARCH_PROVIDERS[id];
}
