/*
 * Reads an entry's name and description out of its Markdown, for the form's first values and for
 * the preview. Skills and materials have separate parsers, and the domain in the selection picks
 * between them. The preview adds to each value a line on where it comes from, since a material
 * falls back to other sources while a skill is told what is still to be filled in.
 */
import type { LibraryDocument } from "@/domain/catalog/library/management";
import { parseMaterialMarkdown } from "@/domain/catalog/material-markdown";
import { resolveMaterialMetadata } from "@/domain/catalog/material-metadata";
import { parseSkillMarkdown, readSkillMarkdownMetadata } from "@/domain/catalog/skill-markdown";

type Entry = Pick<LibraryDocument, "selection" | "title">;

/** What the agents' catalogue shows for an entry, and where each line comes from. */
export interface MetadataPreview {
  readonly source: string;
  readonly name: string;
  readonly nameSource: string;
  readonly description: string;
  readonly descriptionSource: string;
}

export const METADATA_WORDS = {
  skill: {
    title: "技能说明",
    explanation: "填写名称和使用说明，帮助智能体识别技能及其适用场景。技能还需要正文才可使用。",
    necessity: "必填",
    example: "例如：在设计人物关系时使用，检查人物动机、关系冲突和成长变化。",
  },
  material: {
    title: "素材说明",
    explanation: "建议添加名称和使用说明，帮助智能体更准确地选择素材。不填写也可以正常使用。",
    necessity: "可选",
    example: "例如：适合悬疑故事，在人物关系设计和身份揭露时参考。",
  },
} as const;

/**
 * Keyed by the `descriptionSource` that resolving a material returns.
 */
const DESCRIPTION_SOURCES = {
  configured: "使用配置说明",
  excerpt: "使用正文摘录",
  fallback: "可按需读取原文",
} as const;

export function initialMetadata({ selection, title }: Entry, content: string) {
  const read = selection.domain === "skill" ? readSkillMarkdownMetadata : parseMaterialMarkdown;
  // The defaults apply only where the parser gives undefined: without a name in the text the form
  // starts with the entry's title, and without a description it starts blank.
  const { name = title, description = "" } = read(content);
  return { name, description };
}

export function metadataPreview({ selection, title }: Entry, content: string): MetadataPreview {
  // Skills leave here because they don't borrow the title or an excerpt.
  if (selection.domain === "skill") return skillPreview(content);
  const material = resolveMaterialMetadata({ id: selection.entryId ?? "", title, content });
  return {
    source: "当前智能体目录",
    name: material.name,
    nameSource: material.nameSource === "configured" ? "使用配置名称" : "使用原标题",
    description: material.description,
    descriptionSource: DESCRIPTION_SOURCES[material.descriptionSource],
  };
}

function skillPreview(content: string): MetadataPreview {
  const { name, description } = readSkillMarkdownMetadata(content);
  // Validity changes just this label. Name and description are shown even from a text that doesn't
  // parse as a valid skill, so a half-filled one can still be previewed.
  return {
    source: parseSkillMarkdown(content).valid ? "当前智能体目录" : "当前技能说明",
    name: name || "尚未填写名称",
    nameSource: name ? "使用配置名称" : "需要填写名称",
    description: description || "尚未填写使用说明",
    descriptionSource: description ? "使用配置说明" : "需要填写使用说明",
  };
}
