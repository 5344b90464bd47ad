// Words and numbers as the library tools show them to the model.

import type { CatalogDomain } from "@/domain/catalog/kinds";
import { MATERIAL_STAGE_LABELS, SKILL_STAGE_LABELS } from "@/domain/catalog/labels";
import { oneLine } from "@/domain/core/text/one-line";

export const DOMAIN_NOUNS: Readonly<Record<CatalogDomain, string>> = {
  material: "素材",
  skill: "技能",
};

export const OVERVIEW_NOUNS: Readonly<Record<CatalogDomain, string>> = {
  material: "库介绍",
  skill: "库说明",
};

const STAGE_LABELS: Readonly<Record<CatalogDomain, Readonly<Record<string, string>>>> = {
  material: MATERIAL_STAGE_LABELS,
  skill: SKILL_STAGE_LABELS,
};

export function stageLabel(domain: CatalogDomain, stageId: string): string {
  return STAGE_LABELS[domain][stageId] ?? stageId;
}

export function stageWithId(domain: CatalogDomain, stageId: string): string {
  return `${stageLabel(domain, stageId)}（${stageId}）`;
}

/** The form in which entry names are stored and compared. */
export const normalizedName = oneLine;

/** Joins the parts of a line, without those whose condition did not hold. */
export function phrase(...parts: readonly (string | false | undefined)[]): string {
  return parts.filter(Boolean).join("");
}
