import { QuillmereError } from "@/domain/core/app-error";
import { type ModelService, normalizeBaseUrl } from "@/domain/models/providers";
import { PLACEHOLDER_API_KEY } from "@/domain/models/readiness";
import type { WireApi } from "@/domain/models/settings";

export interface ModelListRequest extends ModelService {
  /** Empty for a provider that needs none. */
  readonly apiKey: string;
}

/** The address of the list's first page. */
export function resolveRemoteModelsUrl({
  api,
  baseUrl,
}: Pick<ModelService, "api" | "baseUrl">): string {
  const { origin, pathname } = parseBaseUrl(baseUrl.trim());
  const base = normalizeBaseUrl(origin + pathname);
  const lacksVersion = api === "anthropic-messages" && !/\/v\d+$/i.test(base);
  return lacksVersion ? `${base}/v1/models` : `${base}/models`;
}

export function nextPageUrl(firstUrl: string, api: WireApi, cursor: string): string {
  const name = api === "google-generative-ai" ? "pageToken" : "after_id";
  return `${firstUrl}?${new URLSearchParams({ [name]: cursor })}`;
}

/** The key travels in a header only, never in the address. */
export function buildHeaders({ api, provider, apiKey }: ModelListRequest): Record<string, string> {
  const key = apiKey.trim();
  const accept = { Accept: "application/json" };
  switch (api) {
    case "google-generative-ai":
      return { ...accept, ...(key && { "x-goog-api-key": key }) };
    case "anthropic-messages":
      return {
        ...accept,
        ...(key && { "x-api-key": key }),
        ...(key && provider === "kimi-coding" && { Authorization: `Bearer ${key}` }),
        "anthropic-version": "2023-06-01",
      };
    case "openai-completions":
    case "openai-responses":
      return { ...accept, Authorization: `Bearer ${key || PLACEHOLDER_API_KEY}` };
  }
}

function parseBaseUrl(baseUrl: string): URL {
  if (baseUrl === "")
    throw new QuillmereError("configuration", "请先填写 API 地址，再拉取可用模型。");
  let url: URL;
  try {
    url = new URL(baseUrl);
  } catch {
    // Without its cause, which quotes the text: a key may have been pasted into the wrong field.
    throw new QuillmereError("configuration", "API 地址格式无效。");
  }
  if (!/^https?:$/.test(url.protocol) || url.username !== "" || url.password !== "") {
    throw new QuillmereError("configuration", "API 地址只支持无内嵌凭据的 http 或 https。");
  }
  return url;
}
