import type { WebSearchSettingsState } from "@/domain/web-search/settings";

export interface WebSearchState {
  /** Null until the first load has succeeded. */
  readonly webSearchSettings: WebSearchSettingsState | null;
  readonly webSearchUsable: boolean;
  /** A change of the settings is being saved. It blocks nothing outside their own page. */
  readonly webSearchPending: boolean;
}

export const EMPTY_WEB_SEARCH_STATE: WebSearchState = {
  webSearchSettings: null,
  webSearchUsable: false,
  webSearchPending: false,
};

export const WEB_SEARCH_UNAVAILABLE_HINT =
  "联网搜索未启用或未配置密钥，请先在 设置 → 个人 → 联网搜索 中开启";

/** A conversation remembers its switch while search is unusable, but shows it as off. */
export function effectiveWebSearchSwitch(
  remembered: boolean | undefined,
  usable: boolean,
): boolean {
  return remembered === true && usable;
}

/** Whether a run asks for web tools. It reads the settings itself, so it need not wait for a load. */
export function resolveRunWebSearch(
  { webSearchSettings, webSearchUsable }: WebSearchState,
  remembered: boolean | undefined,
): boolean {
  return effectiveWebSearchSwitch(remembered, webSearchUsable || webSearchSettings === null);
}
