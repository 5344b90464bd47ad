// The short form in which the built-in catalogs are written.
import type { CatalogModel, ThinkingLevelMap } from "./schema";

/** What the models of one family share. */
export type Traits = Omit<CatalogModel, "id" | "provider" | "api" | "contextWindow" | "maxTokens">;

/** Models with the same limits. */
export type Row = readonly [contextWindow: number, maxTokens: number, ...ids: string[]];

export type Family = readonly [traits: Traits, ...rows: Row[]];

export const TEXT: Traits = { reasoning: false, input: ["text"] };
export const VISION: Traits = { reasoning: false, input: ["text", "image"] };
export const THINKING_TEXT: Traits = { ...TEXT, reasoning: true };
export const THINKING_VISION: Traits = { ...VISION, reasoning: true };

export function entries(provider: string, api: string, ...families: Family[]): CatalogModel[] {
  return families.flatMap(([traits, ...rows]) =>
    rows.flatMap(([contextWindow, maxTokens, ...ids]) =>
      ids.map((id) => ({ id, provider, api, contextWindow, maxTokens, ...traits })),
    ),
  );
}

/** The map of a model that offers these levels, under their own names, and no others. */
export function onlyLevels(...offered: string[]): ThinkingLevelMap {
  const levels = ["off", "minimal", "low", "medium", "high", "xhigh", "max"];
  return Object.fromEntries(levels.map((level) => [level, offered.includes(level) ? level : null]));
}
