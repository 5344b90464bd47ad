import * as v from "valibot";
import { workspaceTimestampSchema, workspaceTitleSchema } from "@/domain/core/field-schemas";

/** The kind of work that a library serves. */
export const CATALOG_LIBRARY_TYPES = ["short", "long", "script"] as const;

/** What a material entry is, and the member slots of a material group. */
export const MATERIAL_KINDS = ["character", "gimmick", "plot", "draft", "other"] as const;

/** What a material library collects. */
const MATERIAL_LIBRARY_KINDS = [...MATERIAL_KINDS, "mixed"] as const;

/** What a skill library covers, and the member slots of a skill group. */
export const SKILL_KINDS = ["general", "plot", "style", "other"] as const;

export const MATERIAL_STAGE_IDS = [
  "gimmick",
  "character",
  "pacing",
  "intro",
  "plot_refine",
  "draft_excerpt",
  "other",
] as const;

export const SKILL_STAGE_IDS = [
  "character_design",
  "plot_design",
  "outline",
  "draft",
  "expert_section_writer",
] as const;

export const CATALOG_PROJECT_DOMAINS = [
  "material-library",
  "material-group",
  "skill-library",
  "skill-group",
] as const;

/** The `kind` in each catalog project's manifest, in the order of the domains. */
const CATALOG_PROJECT_KINDS = [
  "quillmere.material-library",
  "quillmere.material-group",
  "quillmere.skill-library",
  "quillmere.skill-group",
] as const;

export type MaterialKind = (typeof MATERIAL_KINDS)[number];
export type SkillKind = (typeof SKILL_KINDS)[number];
export type MaterialStageId = (typeof MATERIAL_STAGE_IDS)[number];
export type SkillStageId = (typeof SKILL_STAGE_IDS)[number];
export type CatalogProjectDomain = (typeof CATALOG_PROJECT_DOMAINS)[number];
export type CatalogProjectKind = (typeof CATALOG_PROJECT_KINDS)[number];

/** The two halves of the catalog. */
export const catalogDomainSchema = v.picklist(["material", "skill"]);
export type CatalogDomain = v.InferOutput<typeof catalogDomainSchema>;

export const catalogLibraryTypeSchema = v.picklist(CATALOG_LIBRARY_TYPES);
export const materialKindSchema = v.picklist(MATERIAL_KINDS);
export const materialLibraryKindSchema = v.picklist(MATERIAL_LIBRARY_KINDS);
export const skillKindSchema = v.picklist(SKILL_KINDS);
export const materialStageIdSchema = v.picklist(MATERIAL_STAGE_IDS);
export const skillStageIdSchema = v.picklist(SKILL_STAGE_IDS);
export const catalogProjectDomainSchema = v.picklist(CATALOG_PROJECT_DOMAINS);

export const catalogTimestampSchema = workspaceTimestampSchema;
export const catalogTitleSchema = workspaceTitleSchema;
