/*
 * Checks which catalog entry a query finds and which limits, levels and switches it then gets.
 * Apart from the test of the bare matcher, the cases run against the real catalogs, so adding or
 * renaming an entry there can change a result here.
 */
import { expect, test } from "vitest";
import {
  findCatalogModel,
  findLongestModelIdMatch,
  resolveModelCapabilities,
} from "./capabilities";
import type { CatalogModel } from "./catalog/schema";
import { SUPPLEMENT_CATALOG } from "./catalog/supplement";
import { MODEL_PROVIDERS } from "./providers";

const COMPLETIONS = "openai-completions";
const ANTHROPIC = "anthropic-messages";

// The rows cover vendors before the id and suffixes after it, provider names in any case, and the
// longest match winning: "claude-opus-4-5" fits the second row too but is shorter. The last two
// differ in their API alone, since Gemini ids are recognised for only two APIs.
test.each([
  ["Anthropic", ANTHROPIC, "claude-opus-4-8-latest", "kiln", "claude-opus-4-8"],
  ["anthropic", ANTHROPIC, "claude-opus-4-5-20251101", "kiln", "claude-opus-4-5-20251101"],
  ["openrouter", COMPLETIONS, "deepseek/deepseek-v4-pro", "custom", "deepseek-v4-pro"],
  ["Volcengine-Plan", COMPLETIONS, "doubao-seed-2.0-pro", "custom", "doubao-seed-2.0-pro"],
  ["volcengine", COMPLETIONS, "doubao-seed-2.0-pro", "default", undefined],
  ["volcengine-plan", "openai-responses", "doubao-seed-2.0-pro", "default", undefined],
  ["custom", COMPLETIONS, "vendor/gemini-2.5-pro-exp", "kiln", "gemini-2.5-pro"],
  ["custom", COMPLETIONS, "vendor/Gemini-4-Hydrogen-Preview", "custom", "gemini-4-hydrogen"],
  ["custom", "openai-responses", "vendor/Gemini-4-Hydrogen-Preview", "default", undefined],
])("%s, %s, %s is found in %s as %s", (provider, api, modelId, source, id) => {
  const found = resolveModelCapabilities({ provider, api, modelId });
  expect([found.source, found.catalog?.id]).toEqual([source, id]);
});

test("an unknown model may do everything, within the default limits", () => {
  // The lookup goes by modelId, so the known name in requestModelId must not help. toStrictEqual
  // also fails if a catalog key is present but undefined.
  const config = { provider: "custom", api: COMPLETIONS, modelId: "x", requestModelId: "kimi-k3" };
  expect(resolveModelCapabilities(config)).toStrictEqual({
    source: "default",
    reasoning: true,
    input: ["text", "image"],
    contextWindow: 272_000,
    maxTokens: 128_000,
    compat: {},
    thinkingLevelMap: {},
  });
});

test("the author's limits win, and an entry's switches hold only in its own API", () => {
  const claude = { provider: "anthropic", api: ANTHROPIC, modelId: "claude-fable-5" };
  const native = resolveModelCapabilities(claude);
  expect(native).toMatchObject({
    contextWindow: 1_000_000,
    compat: { forceAdaptiveThinking: true },
  });
  const limits = { contextWindow: 32_000, maxTokens: 500 };
  // The generated catalog is filtered by provider and not by API, so the entry is still found and
  // only its compat is dropped.
  expect(resolveModelCapabilities({ ...claude, ...limits, api: COMPLETIONS })).toEqual({
    ...native,
    ...limits,
    compat: {},
  });
});

test("of two matches of one length the earlier wins, and an empty id never matches", () => {
  const ids = [{ id: "" }, { id: "END" }, { id: "beg" }];
  // Both ids have three letters and fit "beg-end"; a later entry must be strictly longer to
  // replace an earlier one.
  expect(findLongestModelIdMatch(ids, "beg-end")).toBe(ids[1]);
  expect(findLongestModelIdMatch(ids, "other")).toBeUndefined();
});

test("at no provider does a shorter id hide a model of the supplement", () => {
  const facts = (model: CatalogModel | undefined) =>
    model && [model.id, model.input, model.contextWindow, model.maxTokens, model.thinkingLevelMap];
  // Entries tied to a provider are skipped, because they can't be found at the others.
  for (const entry of SUPPLEMENT_CATALOG.models.filter((model) => !model.matchProvider)) {
    for (const { value: provider, api } of MODEL_PROVIDERS) {
      const found = findCatalogModel({ provider, api, modelId: entry.id });
      expect(facts(found?.model), provider).toEqual(facts(entry));
    }
  }
});
