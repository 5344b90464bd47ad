/*
 * Holds the fixed orders and the Chinese names with which library categories, group slots and
 * stages are presented. Each label table is a record over a closed set of ids, so an id added to
 * the type fails to compile until it has a label in that table.
 */
import {
  MATERIAL_KINDS,
  type MaterialKind,
  type MaterialStageId,
  SKILL_KINDS,
  type SkillKind,
  type SkillStageId,
} from "./kinds";

/** The categories and group slots of skill libraries, in the order in which they are shown. */
export const SKILL_ORDER = SKILL_KINDS;

/**
 * `satisfies` rejects a name that is no MaterialKind but accepts a list with one left out, so a
 * new kind has to be added here by hand.
 */
export const MATERIAL_CATEGORY_ORDER = [
  "character",
  "plot",
  "gimmick",
  "draft",
  "other",
] as const satisfies MaterialKind[];

export const MATERIAL_MEMBER_ORDER = MATERIAL_KINDS;

export const SKILL_CATEGORY_LABELS: Readonly<Record<SkillKind, string>> = {
  general: "通用技能库",
  plot: "剧情设计技能库",
  style: "文风写作技能库",
  other: "其他技能库",
};

export const SKILL_MEMBER_LABELS: Readonly<Record<SkillKind, string>> = {
  general: "通用",
  plot: "剧情",
  style: "文风",
  other: "其他",
};

export const MATERIAL_CATEGORY_LABELS: Readonly<Record<MaterialKind, string>> = {
  character: "人设",
  plot: "剧情",
  gimmick: "梗",
  draft: "正文",
  other: "其他",
};

export const MATERIAL_STAGE_LABELS: Readonly<Record<MaterialStageId, string>> = {
  gimmick: "梗",
  character: "人设",
  pacing: "剧情设计",
  intro: "导语设计",
  plot_refine: "剧情细化",
  draft_excerpt: "优秀正文片段",
  other: "其他素材",
};

export const SKILL_STAGE_LABELS: Readonly<Record<SkillStageId, string>> = {
  character_design: "人物技能",
  plot_design: "剧情技能",
  outline: "大纲技能",
  draft: "正文专家编写技能",
  expert_section_writer: "分节写手技能",
};
