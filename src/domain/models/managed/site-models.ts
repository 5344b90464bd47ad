/*
 * Builds the configurations of the official site's models from its two lists. The lists are merged
 * by model id, sorted if the site ranks any model, and then completed one by one. What a list
 * leaves out is inferred from the API and the model's name, and a value that the site does give
 * takes precedence.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { gemini4ThinkingLevels } from "@/domain/models/gemini-ids";
import type { RemoteModel } from "@/domain/models/remote-list";
import type { CustomModelConfig, WireApi } from "@/domain/models/settings";
import { DEFAULT_TEMPERATURES, managedModelId, parseManagedConfig } from "./config";

export const SITE_PROVIDER = "quillmere-site";
const GOOGLE_API = "google-generative-ai";

/** Joins the site's two lists. Where both have a model, Google's values win, except for the API. */
export function createSiteModels(
  openAiList: readonly RemoteModel[],
  googleList: readonly RemoteModel[],
  baseUrl: string,
): readonly CustomModelConfig[] {
  // A Map keeps a key's first position, so a model of both lists stays where the first list had
  // it.
  const merged = new Map(openAiList.map((model) => [model.id, model]));
  for (const model of googleList) {
    const earlier = merged.get(model.id);
    // If neither list names an API for a shared model, it goes to Google's.
    merged.set(model.id, { ...earlier, ...model, api: earlier?.api ?? model.api ?? GOOGLE_API });
  }
  const models = [...merged.values()];
  if (models.length === 0) throw new QuillmereError("protocol", "小站没有返回可用模型。");
  // Without any rank the merged order stands. With one, models that have none count as 0.
  if (models.some(({ sort }) => sort !== undefined)) models.sort(inSiteOrder);
  return models.map((model) => configOf(model, model.api ?? "openai-completions", baseUrl));
}

function inSiteOrder(a: RemoteModel, b: RemoteModel): number {
  // Only A to Z are folded, so the order doesn't depend on Unicode case rules.
  const folded = (id: string) => id.replace(/[A-Z]/g, (letter) => letter.toLowerCase());
  return (
    (a.sort ?? 0) - (b.sort ?? 0) ||
    compareCodePoints(folded(a.id), folded(b.id)) ||
    compareCodePoints(a.id, b.id)
  );
}

function compareCodePoints(a: string, b: string): number {
  let at = 0;
  // Stepping by single units is fine, since both strings are equal up to this point. At the end of
  // a string -1 stands in, which puts "a" before "ab".
  while (at < a.length && a.codePointAt(at) === b.codePointAt(at)) at += 1;
  return (a.codePointAt(at) ?? -1) - (b.codePointAt(at) ?? -1);
}

function configOf(model: RemoteModel, api: WireApi, baseUrl: string): CustomModelConfig {
  const { id, input, output, cache } = model;
  // The API decides the path as well: "/v1beta" for Google's and "/v1" for the others.
  const isGoogle = api === GOOGLE_API;
  const fields = {
    id: managedModelId("site", id),
    label: model.label ?? id,
    provider: model.provider ?? (isGoogle ? "google" : providerByName(id)),
    modelId: id,
    api,
    baseUrl: `${baseUrl}/${isGoogle ? "v1beta" : "v1"}`,
    ...thinkingOf(model, api),
    temperatureOptions: model.temperatureOptions ?? DEFAULT_TEMPERATURES,
    supportsDeveloperRole: model.supportsDeveloperRole ?? (isGoogle ? undefined : false),
    requestModelId: model.requestModelId,
    toolSchemaProfile: model.toolSchemaProfile,
    contextWindow: model.contextWindow,
    maxTokens: model.maxTokens,
  };
  const available = model.status !== 1;
  const prices = { input, output, cache };
  return parseManagedConfig(fields, { source: "site", enabled: true, available, ...prices });
}

function providerByName(id: string): string {
  return /^deepseek/i.test(id) ? "deepseek" : SITE_PROVIDER;
}

function thinkingOf(model: RemoteModel, api: WireApi) {
  // The first source that knows the levels wins: the site's list, the model's own id, the id it is
  // requested by, then the API.
  const knownLevels: readonly string[] | undefined =
    model.thinkingLevelOptions ??
    gemini4ThinkingLevels(model.id) ??
    gemini4ThinkingLevels(model.requestModelId ?? "") ??
    (api === GOOGLE_API ? ["low", "medium", "high"] : undefined);
  // An explicit false holds even if levels are known. Otherwise known levels or a telling name
  // mean reasoning.
  const reasoning =
    model.reasoning ?? (knownLevels !== undefined || /deepseek|reason|thinking/i.test(model.id));
  const levels = knownLevels ?? ["low", "high", "max"];
  // The site's default counts only if it is among the levels, then "high", then the first level.
  // With ["low", "turbo"] and no default the result is "low".
  const preferred = [model.defaultThinkingLevel ?? "", "high"].find((one) => levels.includes(one));
  return {
    reasoning,
    thinkingLevelOptions: levels,
    defaultThinkingLevel: reasoning ? (preferred ?? levels[0]) : "off",
  };
}
