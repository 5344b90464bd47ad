import {
  type CatalogDomain,
  MATERIAL_STAGE_IDS,
  type MaterialStageId,
  SKILL_STAGE_IDS,
  type SkillStageId,
} from "@/domain/catalog/kinds";

const MATERIAL_KIND_STAGE_IDS: ReadonlyMap<string, readonly MaterialStageId[]> = new Map([
  ["character", ["character"]],
  ["gimmick", ["gimmick"]],
  ["plot", ["pacing", "intro", "plot_refine"]],
  ["draft", ["draft_excerpt"]],
  ["other", ["other"]],
]);

const SKILL_KIND_STAGE_IDS: ReadonlyMap<string, readonly SkillStageId[]> = new Map([
  ["plot", ["character_design", "plot_design", "outline"]],
  ["style", ["draft", "expert_section_writer"]],
]);

/** The stages in which a library may get new entries. A kind that isn't listed allows them all. */
export function libraryAllowedStageIds(
  domain: CatalogDomain,
  kind: string,
): (MaterialStageId | SkillStageId)[] {
  return domain === "material"
    ? [...(MATERIAL_KIND_STAGE_IDS.get(kind) ?? MATERIAL_STAGE_IDS)]
    : [...(SKILL_KIND_STAGE_IDS.get(kind) ?? SKILL_STAGE_IDS)];
}
