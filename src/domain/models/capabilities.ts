import { type CatalogQuery, findCatalogModel } from "./catalog/lookup";
import type { CatalogModel, ModelCompat, ModelInput, ThinkingLevelMap } from "./catalog/schema";

export const DEFAULT_MODEL_CONTEXT_WINDOW = 272_000;
const DEFAULT_MODEL_MAX_TOKENS = 128_000;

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

export interface CapabilityQuery extends CatalogQuery {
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

export function alwaysThinks({ thinkingLevelMap }: ModelCapabilities): boolean {
  return thinkingLevelMap.off === null;
}
