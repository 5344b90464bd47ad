/*
 * Reads, checks and rewrites the name and description in the header of a skill's Markdown. All
 * three exported functions first let framedBlock find the header between its delimiters. The
 * strict parse reports the first problem it meets, the lenient read returns whatever fields a
 * closed block has, and the update refuses headers that it can't change unambiguously. Refusals
 * are returned as values with a message for the user, not thrown.
 */
import { oneLine } from "@/domain/core/text/one-line";
import {
  fieldLines,
  framedBlock,
  HEADER_FIELDS,
  type HeaderUpdate,
  isBlankOrComment,
  isKeyLine,
  splitLines,
} from "./entry-lines";
import { type MarkdownMetadata, writeMarkdownMetadataFields } from "./markdown-header";

const SKILL_PROBLEMS = {
  "missing-opening-delimiter": "首行缺少 ---",
  "missing-closing-delimiter": "缺少结束分隔符 ---",
  "missing-name": "缺少 name 字段",
  "empty-name": "name 不能为空",
  "missing-description": "缺少 description 字段",
  "empty-description": "description 不能为空",
  "empty-body": "技能正文不能为空",
} as const;

export type SkillProblemCode = keyof typeof SKILL_PROBLEMS;

export type SkillMarkdown =
  | ({ readonly valid: true; readonly body: string } & MarkdownMetadata)
  | { readonly valid: false; readonly code: SkillProblemCode; readonly message: string };

/** The strict check for editing a skill. Values are taken literally, quotes included. */
export function parseSkillMarkdown(text: string): SkillMarkdown {
  // The order of the checks decides which code is reported: a text without name and description
  // yields only "missing-name".
  const block = framedBlock(text);
  if (block.state === "absent") return invalid("missing-opening-delimiter");
  if (block.state !== "closed") return invalid("missing-closing-delimiter");
  const { name, description } = metadataIn(block.lines);
  if (name === undefined) return invalid("missing-name");
  if (name === "") return invalid("empty-name");
  if (description === undefined) return invalid("missing-description");
  if (description === "") return invalid("empty-description");
  const body = splitLines(text.slice(block.end)).join("\n").trim();
  return body === "" ? invalid("empty-body") : { valid: true, name, description, body };
}

export function readSkillMarkdownMetadata(text: string): Partial<MarkdownMetadata> {
  const block = framedBlock(text);
  return block.state === "closed" ? metadataIn(block.lines) : {};
}

export function updateSkillMarkdownMetadata(text: string, given: MarkdownMetadata): HeaderUpdate {
  // Made one line before the check, so what is tested is exactly what would be written.
  const metadata = { name: oneLine(given.name), description: oneLine(given.description) };
  if (!metadata.name || !metadata.description) return refused("请填写技能名称和使用说明。");
  const block = framedBlock(text);
  if (block.state === "unclosed") {
    return refused("技能说明头部缺少结束分隔符 ---，请先在正文编辑器中调整。");
  }
  // With a repeated field or a value that runs over several lines, replacing one line could leave
  // the other part in force.
  if (block.state === "closed" && hasAmbiguousField(block.lines)) {
    return refused("技能说明包含重复字段或多行配置，请先在正文编辑器中调整。");
  }
  // A block of plain prose between two rules is content, and gets a header in front of it.
  const isHeader =
    block.state === "closed" &&
    (block.lines.some(isKeyLine) || block.lines.every(isBlankOrComment));
  // A closed block without any lines counts as a header too, because `every` holds for an empty
  // list. When no block exists, the end is undefined just as for prose.
  const content = writeMarkdownMetadataFields(text, isHeader ? block.end : undefined, metadata);
  return { updated: true, content };
}

function metadataIn(lines: readonly string[]): Partial<MarkdownMetadata> {
  // The first line of a field wins when it is repeated; only the update looks for a second one.
  const [name] = fieldLines(lines, "name");
  const [description] = fieldLines(lines, "description");
  // An absent field is left out instead of set to "", which lets the strict parse tell
  // "missing-name" from "empty-name".
  return {
    ...(name && { name: name.value }),
    ...(description && { description: description.value }),
  };
}

function hasAmbiguousField(lines: readonly string[]): boolean {
  return HEADER_FIELDS.some((field) => {
    const [first, duplicate] = fieldLines(lines, field);
    return duplicate !== undefined || first?.isContinued;
  });
}

function invalid(code: SkillProblemCode): SkillMarkdown {
  return { valid: false, code, message: `技能格式错误 · ${SKILL_PROBLEMS[code]}` };
}

function refused(message: string): HeaderUpdate {
  return { updated: false, message };
}
