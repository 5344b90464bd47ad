/*
 * Joins the stored web search settings with the user's edits, and turns the result into input for
 * saving. `draftOf` lays the sparse edits over the stored view to get what the form shows;
 * `buildInput` then checks that draft. Neither keeps any state, so fields without an edit follow
 * the view whenever it changes.
 */
import { type WebSearchProviderId, webSearchProvider } from "@/domain/web-search/providers";
import {
  WEB_SEARCH_PER_RUN_CALL_LIMIT_MAX as CALLS_MAX,
  WEB_SEARCH_PER_RUN_CALL_LIMIT_MIN as CALLS_MIN,
  type WebSearchKeySource,
  type WebSearchSettingsInput,
  type WebSearchSettingsView,
} from "@/domain/web-search/settings";

/** What the author has changed. A field that is absent follows the stored settings. */
export interface WebSearchEdits {
  readonly providerId?: WebSearchProviderId;
  readonly keyText?: string;
  readonly clearKey?: boolean;
  readonly maxResultsText?: string;
  readonly perRunText?: string;
}

/** What the form shows. */
export interface WebSearchDraft extends Required<WebSearchEdits> {
  readonly enabled: boolean;
  readonly typedKey: string;
  readonly hasSavedKey: boolean;
  readonly keySource: WebSearchKeySource | undefined;
  readonly dirty: boolean;
}

export function draftOf(view: WebSearchSettingsView, edits: WebSearchEdits): WebSearchDraft {
  const { providerId = view.activeProviderId, keyText = "", clearKey = false } = edits;
  const profile = view.profiles.find((candidate) => candidate.providerId === providerId);
  // Looked up for the chosen provider, which need not be the stored one; without a profile its
  // default counts. It is made text so that it can be compared with what is typed.
  const storedMaxResults = `${profile?.maxResults ?? webSearchProvider(providerId).defaultMaxResults}`;
  const storedPerRun = `${view.perRunCallLimit}`;
  // These defaults replace undefined only. A field that the user has emptied stays empty and
  // doesn't jump back to the stored number.
  const { maxResultsText = storedMaxResults, perRunText = storedPerRun } = edits;
  // A key field holding nothing but spaces counts as untouched and doesn't make the draft dirty.
  const typedKey = keyText.trim();
  return {
    enabled: view.enabled,
    providerId,
    keyText,
    typedKey,
    clearKey,
    maxResultsText,
    perRunText,
    hasSavedKey: profile?.hasApiKey ?? false,
    keySource: profile?.keySource,
    dirty:
      typedKey !== "" ||
      clearKey ||
      providerId !== view.activeProviderId ||
      maxResultsText !== storedMaxResults ||
      perRunText !== storedPerRun,
  };
}

/** What to save, or what is wrong with the first field that is. */
export function buildInput(
  draft: WebSearchDraft,
): { readonly input: WebSearchSettingsInput } | { readonly message: string } {
  const { enabled, providerId, typedKey, clearKey } = draft;
  const cap = webSearchProvider(providerId).maxResultsCap;
  const maxResults = parseBoundedInteger(draft.maxResultsText, 1, cap);
  if (maxResults === undefined) return { message: `单次最多结果需为 1–${cap} 的整数。` };
  const perRunCallLimit = parseBoundedInteger(draft.perRunText, CALLS_MIN, CALLS_MAX);
  if (perRunCallLimit === undefined) {
    return { message: `每轮最多搜索需为 ${CALLS_MIN}–${CALLS_MAX} 的整数。` };
  }
  // A typed key wins over the wish to clear. With neither, `key` is false, and spreading that adds
  // nothing, so the profile doesn't mention the key.
  const key = typedKey ? { apiKey: typedKey } : clearKey && { clearApiKey: true };
  const profiles = [{ providerId, maxResults, ...key }];
  return { input: { enabled, activeProviderId: providerId, perRunCallLimit, profiles } };
}

function parseBoundedInteger(text: string, least: number, most: number): number | undefined {
  // Empty text, "-1", "2.5" and "1e3" fail the pattern and become NaN, which fails both
  // comparisons below. " 5 " passes, since `Number` ignores the outer spaces too.
  const value = /^\d{1,4}$/.test(text.trim()) ? Number(text) : Number.NaN;
  return value >= least && value <= most ? value : undefined;
}
