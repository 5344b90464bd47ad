import { parse } from "@/domain/core/schema";
import {
  type CatalogModel,
  type ModelCatalog,
  modelCatalogSchema,
} from "@/domain/models/catalog/schema";
import { ANTHROPIC_MODELS } from "./anthropic";
import { BEDROCK_MODELS } from "./bedrock";
import { GOOGLE_MODELS } from "./google";
import { OPEN_MODELS } from "./open-models";
import { OPENAI_MODELS } from "./openai";

/**
 * Models by provider. An id here also matches every longer id that begins or ends with it, and this
 * catalog is asked first: before adding a short id, see that it hides no entry of the supplement.
 */
export const GENERATED_CATALOG: ModelCatalog = parse(modelCatalogSchema, {
  schemaVersion: 1,
  source: "kiln-ai@1.5.2",
  contentHash: "47d10496f6dd1ceb3c0a180675a49ba5282e7254ef61a27f2a80c15d28a906c5",
  models: [
    ...ANTHROPIC_MODELS,
    ...BEDROCK_MODELS,
    ...GOOGLE_MODELS,
    ...OPEN_MODELS,
    ...OPENAI_MODELS,
  ].sort(byProviderApiAndId),
});

function byProviderApiAndId(a: CatalogModel, b: CatalogModel): number {
  return compare(a.provider, b.provider) || compare(a.api, b.api) || compare(a.id, b.id);
}

function compare(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}
