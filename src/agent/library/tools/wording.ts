// Words and numbers as the library tools show them to the model.
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { MATERIAL_STAGE_LABELS, SKILL_STAGE_LABELS } from "@/domain/catalog/labels";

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

export function normalizedName(text: string): string {
  return text.trim().replace(/\s+/g, " ");
}

/** Joins the parts of a line, without those whose condition did not hold. */
export function phrase(...parts: readonly (string | false | undefined)[]): string {
  return parts.filter(Boolean).join("");
}
