import { QuillmereError } from "@/domain/core/app-error";
import type { ManagedCatalog } from "@/domain/models/managed/config";
import { parseFreeModelCatalog } from "@/domain/models/managed/free-catalog";
import { parseSiteQuota, type SiteQuota } from "@/domain/models/managed/quota";
import {
  MERGE_UNCONFIRMED,
  parseSiteQuotaMerge,
  type SiteQuotaMerge,
  siteQuotaMergeHttpError,
} from "@/domain/models/managed/quota-merge";
import { createSiteModels, SITE_PROVIDER } from "@/domain/models/managed/site-models";
import type { HttpFetch } from "@/platform/platform";
import type { KilnRemoteModelCatalog } from "@/services/models/remote-catalog";
import { bearer, type OfficialAccess } from "@/services/official/access";
import { readManagedJson } from "@/services/official/read-json";

interface ManagedModelGatewayOptions {
  readonly access: OfficialAccess;
  readonly version: string;
  readonly remoteModels: Pick<KilnRemoteModelCatalog, "list">;
  readonly fetch: HttpFetch;
  now(): string;
}

/** The free catalog, and the official site's models and quota. */
export class HttpManagedModelGateway {
  constructor(private readonly options: ManagedModelGatewayOptions) {}

  async downloadFree(): Promise<ManagedCatalog> {
    const { access, fetch, version } = this.options;
    const url = `${this.baseUrl()}/quillmere/v1/MODEL.json`;
    const file = await readManagedJson(url, access.publicDataHeaders, fetch);
    return parseFreeModelCatalog(file, version || "1.0.0");
  }

  async downloadSite(apiKey: string): Promise<ManagedCatalog> {
    const { remoteModels } = this.options;
    const base = this.baseUrl();
    const openAiList = await remoteModels.list({
      provider: SITE_PROVIDER,
      api: "openai-completions",
      baseUrl: `${base}/v1`,
      apiKey,
    });
    // A site that names the API of each model has them all in its first list.
    const isComplete = openAiList.length > 0 && openAiList.every(({ api }) => api !== undefined);
    const googleList = isComplete
      ? []
      : await remoteModels.list({
          provider: "google",
          api: "google-generative-ai",
          baseUrl: `${base}/v1beta`,
          apiKey,
        });
    const models = createSiteModels(openAiList, googleList, base);
    return { models, credentials: new Map(models.map(({ id }) => [id, apiKey])) };
  }

  async queryQuota(apiKey: string): Promise<SiteQuota> {
    const { fetch, now } = this.options;
    const answer = await readManagedJson(`${this.baseUrl()}/v1/key/quota`, bearer(apiKey), fetch);
    return parseSiteQuota(answer, now());
  }

  async mergeQuota(apiKey: string, sourceKey: string): Promise<SiteQuotaMerge> {
    const url = `${this.baseUrl()}/v1/key/quota/merge`;
    const headers = { ...bearer(apiKey), "Content-Type": "application/json" };
    try {
      const answer = await readManagedJson(url, headers, this.options.fetch, {
        method: "POST",
        body: JSON.stringify({ source_key: sourceKey }),
        sendOnce: true,
        httpError: siteQuotaMergeHttpError,
      });
      return parseSiteQuotaMerge(answer);
    } catch (cause) {
      throw isRefusal(cause) ? cause : new QuillmereError("network", MERGE_UNCONFIRMED, { cause });
    }
  }

  private baseUrl(): string {
    const { baseUrl } = this.options.access;
    if (baseUrl === "") throw new QuillmereError("configuration", "当前环境未配置官方模型服务。");
    return baseUrl;
  }
}

/** The service has answered with an error of its own. */
function isRefusal(failure: unknown): boolean {
  return failure instanceof QuillmereError && failure.detail.status !== undefined;
}
