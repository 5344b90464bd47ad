/*
 * Finds the catalog entry that describes a configured model. The generated catalog is asked first
 * and the supplement only when that gives nothing, and the result says which of the two supplied
 * the entry. Both passes go through the same longest-match helper, so they differ only in the
 * entries and the id that they hand to it.
 */
import { geminiModelId, type ModelIds } from "@/domain/models/gemini-ids";
import { GENERATED_CATALOG } from "./generated/catalog";
import type { CatalogModel } from "./schema";
import { SUPPLEMENT_CATALOG } from "./supplement";

export interface CatalogQuery extends ModelIds {
  readonly provider: string;
  readonly api: string;
}

export interface CatalogMatch {
  readonly source: "kiln" | "custom";
  readonly model: CatalogModel;
}

/** Through these, a Gemini model is recognised whoever serves it. */
const GEMINI_APIS = ["openai-completions", "google-generative-ai"];

/** The generated catalog knows models by provider; the supplement mostly by their id alone. */
export function findCatalogModel(
  config: CatalogQuery,
  generated: readonly CatalogModel[] = GENERATED_CATALOG.models,
  supplement: readonly CatalogModel[] = SUPPLEMENT_CATALOG.models,
): CatalogMatch | undefined {
  const { modelId, api } = config;
  const provider = config.provider.toLowerCase();
  const geminiId = GEMINI_APIS.includes(api) ? geminiModelId(config) : undefined;

  const servedBy = (id: string) => generated.filter((entry) => entry.provider.toLowerCase() === id);
  // The provider's own entries go first, so the limits listed for a gateway win over those listed
  // for "google".
  const known =
    findLongestModelIdMatch(servedBy(provider), modelId) ??
    (geminiId && findLongestModelIdMatch(servedBy("google"), geminiId));
  if (known) return { source: "kiln", model: known };

  // An entry without matchApi takes on the query's API here and so passes.
  const candidates = supplement.filter(({ matchApi = api }) => matchApi === api);
  // A restricted entry beats a general one even when the general id is the longer match.
  const restricted = candidates.filter((entry) => entry.matchProvider?.toLowerCase() === provider);
  const general = candidates.filter((entry) => entry.matchProvider === undefined);
  const added =
    findLongestModelIdMatch(restricted, modelId) ??
    findLongestModelIdMatch(general, modelId) ??
    (geminiId && findLongestModelIdMatch(general, geminiId));
  return added ? { source: "custom", model: added } : undefined;
}

/** Model ids get dates at their end and vendors at their start, so an entry may match either. */
export function findLongestModelIdMatch<Entry extends { readonly id: string }>(
  entries: readonly Entry[],
  modelId: string,
): Entry | undefined {
  const wanted = modelId.toLowerCase();
  let best: Entry | undefined;
  for (const entry of entries) {
    // Only a strictly longer id replaces the best, so the earlier of two equally long matches
    // stays and an empty id is never chosen. "deepseek-v4-flash-0731" starts with
    // "deepseek-v4-flash" too, but its own entry wins.
    if (entry.id.length <= (best?.id.length ?? 0)) continue;
    const id = entry.id.toLowerCase();
    if (wanted.startsWith(id) || wanted.endsWith(id)) best = entry;
  }
  return best;
}
