/*
 * Supplies the wording for web search settings, from provider names to the result of a test. The
 * functions for status and key origin return undefined when there is nothing to tell.
 */
import {
  DEEPSEEK_API_HOST,
  WEB_SEARCH_PROVIDER_IDS,
  type WebSearchProviderId,
} from "@/domain/web-search/providers";
import {
  isWebSearchUsable,
  type WebSearchKeySource,
  type WebSearchSettingsState,
} from "@/domain/web-search/settings";

export interface WebSearchProviderLabel {
  readonly name: string;
  readonly short: string;
  /** What a model must be like to lend its key. */
  readonly importRequirement: string;
}

/**
 * Keyed by the provider type, so a new provider fails to compile until it has its labels.
 */
export const WEB_SEARCH_PROVIDER_LABELS: Record<WebSearchProviderId, WebSearchProviderLabel> = {
  deepseek: {
    name: "DeepSeek 搜索",
    short: "DeepSeek",
    importRequirement: `Provider 为 DeepSeek、地址为 ${DEEPSEEK_API_HOST} 且已保存密钥`,
  },
};

export const WEB_SEARCH_PROVIDER_OPTIONS = WEB_SEARCH_PROVIDER_IDS.map((value) => ({
  value,
  label: WEB_SEARCH_PROVIDER_LABELS[value].name,
}));

export function webSearchStatusText(state: WebSearchSettingsState | null): string | undefined {
  if (state === null) return undefined;
  // Must come before the checks below, which read a `view` that this state isn't known to have.
  // Being switched off is then reported ahead of a missing key.
  if (state.status === "corrupt") return "配置文件损坏";
  if (!state.view.enabled) return "已关闭";
  if (!isWebSearchUsable(state.view)) return "未配置密钥";
  return `已启用 · ${WEB_SEARCH_PROVIDER_LABELS[state.view.activeProviderId].name}`;
}

export function keySourceText(
  source: WebSearchKeySource | undefined,
  hasApiKey: boolean,
): string | undefined {
  if (!source || !hasApiKey) return undefined;
  if (source.kind === "manual") return "密钥为手动填写";
  const origin = `来自模型「${source.modelLabel}」`;
  const date = new Date(source.importedAt);
  // An unreadable date gives NaN, and the text then names the model without a day.
  if (Number.isNaN(date.getTime())) return origin;
  // `getMonth` counts from 0, so January needs the 1 added. Month and day follow the device's time
  // zone.
  return `${origin}，${date.getMonth() + 1} 月 ${date.getDate()} 日导入`;
}

export function testSuccessText(resultCount: number, elapsedMs: number): string {
  // Rounded to a tenth of a second: 1234 ms reads as 1.2, and 40 ms as 0.0.
  return `搜索可用：返回 ${resultCount} 条结果，用时 ${(elapsedMs / 1000).toFixed(1)} 秒`;
}
