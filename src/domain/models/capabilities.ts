import { GENERATED_CATALOG } from "./catalog/generated/catalog";
import type { CatalogModel, ModelCompat, ModelInput, ThinkingLevelMap } from "./catalog/schema";
import { SUPPLEMENT_CATALOG } from "./catalog/supplement";
import { geminiModelId, type ModelIds } from "./gemini-ids";

export const DEFAULT_MODEL_CONTEXT_WINDOW = 272_000;
const DEFAULT_MODEL_MAX_TOKENS = 128_000;

/** Through these, a Gemini model is recognised whoever serves it. */
const GEMINI_APIS = ["openai-completions", "google-generative-ai"];

export interface ModelCapabilities {
  /** Which catalog knows the model: the generated one, our supplement, or neither. */
  readonly source: "kiln" | "custom" | "default";
  readonly catalog?: CatalogModel;
  readonly reasoning: boolean;
  readonly input: readonly ModelInput[];
  readonly contextWindow: number;
  readonly maxTokens: number;
  readonly compat: ModelCompat;
  readonly thinkingLevelMap: ThinkingLevelMap;
}

export interface CapabilityQuery extends ModelIds {
  readonly provider: string;
  readonly api: string;
  readonly contextWindow?: number | undefined;
  readonly maxTokens?: number | undefined;
}

/** The author's own limits come first, then the catalogs, then generous defaults. */
export function resolveModelCapabilities(config: CapabilityQuery): ModelCapabilities {
  const match = findCatalogModel(config);
  const entry = match?.model;
  return {
    source: match?.source ?? "default",
    ...(entry && { catalog: entry }),
    reasoning: entry?.reasoning ?? true,
    input: entry?.input ?? ["text", "image"],
    contextWindow: config.contextWindow ?? entry?.contextWindow ?? DEFAULT_MODEL_CONTEXT_WINDOW,
    maxTokens: config.maxTokens ?? entry?.maxTokens ?? DEFAULT_MODEL_MAX_TOKENS,
    // The switches describe one API's request body and mean nothing in another.
    compat: (entry?.api === config.api && entry.compat) || {},
    thinkingLevelMap: entry?.thinkingLevelMap ?? {},
  };
}

interface CatalogMatch {
  readonly source: "kiln" | "custom";
  readonly model: CatalogModel;
}

/** The generated catalog knows models by provider; the supplement mostly by their id alone. */
export function findCatalogModel(
  config: CapabilityQuery,
  generated: readonly CatalogModel[] = GENERATED_CATALOG.models,
  supplement: readonly CatalogModel[] = SUPPLEMENT_CATALOG.models,
): CatalogMatch | undefined {
  const { modelId, api } = config;
  const provider = config.provider.toLowerCase();
  const geminiId = GEMINI_APIS.includes(api) ? geminiModelId(config) : undefined;

  const servedBy = (id: string) => generated.filter((entry) => entry.provider.toLowerCase() === id);
  const known =
    findLongestModelIdMatch(servedBy(provider), modelId) ??
    (geminiId && findLongestModelIdMatch(servedBy("google"), geminiId));
  if (known) return { source: "kiln", model: known };

  const candidates = supplement.filter(({ matchApi = api }) => matchApi === api);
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
    if (entry.id.length <= (best?.id.length ?? 0)) continue;
    const id = entry.id.toLowerCase();
    if (wanted.startsWith(id) || wanted.endsWith(id)) best = entry;
  }
  return best;
}

export function alwaysThinks({ thinkingLevelMap }: ModelCapabilities): boolean {
  return thinkingLevelMap.off === null;
}
