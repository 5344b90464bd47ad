/*
 * Checks the catalogs as data: the schema must refuse duplicate entries, and the short rows must
 * expand to the pinned totals. Adding, removing or changing entries that are counted here means
 * updating these numbers in the same change.
 */
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { GENERATED_CATALOG } from "./generated/catalog";
import { entries, TEXT } from "./rows";
import { type CatalogModel, modelCatalogSchema } from "./schema";
import { SUPPLEMENT_CATALOG } from "./supplement";

test("a catalog with one model twice is refused, also when one counts by matchProvider", () => {
  // Its key in the duplicate check is "a:api:model".
  const own = entries("a", "api", [TEXT, [1, 1, "model"]]);
  // Here matchProvider "a" takes the place of provider "b" in the key, which gives "a:api:model"
  // again.
  const restricted = entries("b", "api", [{ ...TEXT, matchProvider: "a" }, [1, 1, "model"]]);
  for (const twin of [own, restricted]) {
    const catalog = { schemaVersion: 1, source: "test", models: [...own, ...twin] };
    expect(() => parse(modelCatalogSchema, catalog)).toThrow("模型目录存在重复条目");
  }
});

test("the short rows expand to the expected entries", () => {
  // Plain string order keeps the providers up to and including "baseten", so entries of providers
  // that sort later don't move these counts.
  const opening = GENERATED_CATALOG.models.filter(({ provider }) => provider <= "baseten");
  // Counts by truthiness, so an optional field counts as soon as it holds an object.
  const count = (has: (model: CatalogModel) => unknown) => opening.filter(has).length;
  const range = (values: number[]) => [Math.min(...values), Math.max(...values)];
  // A Set keeps the order of first appearance, so the expected groups follow the order of the
  // catalog.
  const groups = [...new Set(opening.map(({ provider, api }) => `${provider} ${api}`))];
  expect({
    groups: groups.map((group) => [
      group,
      count(({ provider, api }) => group === `${provider} ${api}`),
    ]),
    thinking: count(({ reasoning }) => reasoning),
    seeing: count(({ input }) => input.includes("image")),
    withCompat: count(({ compat }) => compat),
    withLevels: count(({ thinkingLevelMap }) => thinkingLevelMap),
    contextWindow: range(opening.map(({ contextWindow }) => contextWindow)),
    maxTokens: range(opening.map(({ maxTokens }) => maxTokens)),
    longestId: Math.max(...opening.map(({ id }) => id.length)),
    supplement: SUPPLEMENT_CATALOG.models.length,
  }).toEqual({
    groups: [
      ["amazon-bedrock bedrock-converse-stream", 202],
      ["ant-ling openai-completions", 3],
      ["anthropic anthropic-messages", 18],
      ["azure azure-openai-responses", 44],
      ["azure openai-completions", 1],
      ["baseten openai-completions", 4],
    ],
    thinking: 217,
    seeing: 219,
    withCompat: 206,
    withLevels: 134,
    contextWindow: [8192, 10_000_000],
    maxTokens: [4096, 1_048_576],
    longestId: 48,
    supplement: 31,
  });
});
