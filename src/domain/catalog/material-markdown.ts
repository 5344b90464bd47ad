/*
 * Reads the optional header of a material entry and rewrites its name and description. Parsing
 * never throws for a bad header: it returns a state, the issues and a body that can be used in any
 * case. An update parses first and goes on to write only if the header isn't malformed.
 */
import { oneLine } from "@/domain/core/text/one-line";
import {
  fieldLines,
  framedBlock,
  HEADER_FIELDS,
  type HeaderField,
  type HeaderUpdate,
  isBlankOrComment,
  isFieldLine,
  isKeyLine,
  jsonStringIn,
  splitLines,
} from "./entry-lines";
import { type MarkdownMetadata, writeMarkdownMetadataFields } from "./markdown-header";

export const MATERIAL_METADATA_AUTHORING_GUIDANCE =
  "新建素材时，建议在每条 Markdown 顶部用 --- 包裹可选的 name 和 description 单行字段，说明素材名称与适用场景，然后保留正式素材正文。两个字段都不强制；旧素材缺少配置仍可正常读取和修改，不要为了补齐配置拒绝任务或批量改写旧素材。库介绍不需要此头部，写入仍遵循原有预览与提案流程。";

export interface MaterialMarkdown extends Partial<MarkdownMetadata> {
  /** "legacy" sets no field, "partial" one. A "malformed" header must not be rewritten. */
  readonly state: "legacy" | "malformed" | "partial" | "configured";
  readonly issues: readonly string[];
  /** The whole text when no header is recognised. */
  readonly body: string;
  /**
   * Where the body begins. It is also set for a closed header with faulty fields, so its presence
   * alone doesn't permit a rewrite; `state` decides that.
   */
  readonly headerEnd?: number;
}

/** A material's header is optional and read leniently: the entry stays usable whatever it holds. */
export function parseMaterialMarkdown(text: string): MaterialMarkdown {
  const block = framedBlock(text);
  // A lone "---" may be a plain Markdown rule, so a missing end counts as a fault only if some
  // line looks like a header field.
  if (block.state === "unclosed" && splitLines(text).some(isFieldLine)) {
    return malformed(text, "说明头部缺少结束分隔符 ---，仍可读取原文。");
  }
  // A closed block without any key is ordinary text between two rules and stays part of the body.
  if (block.state !== "closed" || !block.lines.some(isKeyLine)) {
    return { state: "legacy", issues: [], body: text };
  }
  // Indented lines pass because they may continue the value of the key above.
  if (!block.lines.every((line) => isBlankOrComment(line) || isKeyLine(line) || /^\s/.test(line))) {
    return malformed(text, "说明头部存在无法识别的内容，仍可读取原文。");
  }
  const { fields, issues } = readFields(block.lines);
  // One issue makes the whole header malformed, though a field that was read properly is still
  // returned.
  const state = issues.length > 0 ? "malformed" : stateOf(fields);
  return { state, issues, body: text.slice(block.end), headerEnd: block.end, ...fields };
}

export function updateMaterialMarkdownMetadata(
  text: string,
  { name, description }: MarkdownMetadata,
): HeaderUpdate {
  const { state, headerEnd } = parseMaterialMarkdown(text);
  if (state === "malformed") {
    const message = "已有说明头部无法安全修改，请在正文编辑器中调整；素材仍可正常使用。";
    return { updated: false, message };
  }
  // The JSON quoting lets a name such as `a: "b" #1` be read back whole, since singleLineScalar
  // decodes quoted values and strips comments only from plain ones.
  const content = writeMarkdownMetadataFields(text, headerEnd, {
    name: JSON.stringify(oneLine(name)),
    description: JSON.stringify(oneLine(description)),
  });
  return { updated: true, content };
}

function malformed(text: string, issue: string): MaterialMarkdown {
  return { state: "malformed", issues: [issue], body: text };
}

function readFields(lines: readonly string[]) {
  const fields: Partial<Record<HeaderField, string>> = {};
  const issues: string[] = [];
  for (const field of HEADER_FIELDS) {
    const [line, duplicate] = fieldLines(lines, field);
    if (!line) continue;
    const value = line.isContinued ? undefined : singleLineScalar(line.value);
    // A duplicate is reported ahead of a bad value, and neither line's value is used. An empty
    // value is no issue; the field just stays unset.
    if (duplicate) issues.push(`${field} 重复定义，已使用默认信息。`);
    else if (value === undefined) issues.push(`${field} 建议使用单行文本，已使用默认信息。`);
    else if (value !== "") fields[field] = value;
  }
  return { fields, issues };
}

/** The part of YAML that is one line of text; undefined for anything else. */
function singleLineScalar(value: string): string | undefined {
  if (value.startsWith('"')) {
    // An escaped line break shows up only after decoding, so the decoded text is what gets tested.
    const decoded = jsonStringIn(value);
    return decoded === undefined || /[\r\n]/.test(decoded) ? undefined : decoded.trim();
  }
  if (value.startsWith("'")) {
    return /^'((?:[^']|'')*)'$/.exec(value)?.[1]?.replaceAll("''", "'").trim();
  }
  // These openings start YAML blocks, collections, anchors, aliases or tags, and null is no text
  // either.
  if (/^[|>[{&*!]|^(null|~)$/.test(value)) return undefined;
  // A comment needs white space before its "#": "a #b" gives "a", while "a#b" is kept.
  return value.replace(/\s#.*/s, "").trim();
}

function stateOf({ name, description }: Partial<MarkdownMetadata>): MaterialMarkdown["state"] {
  if (name && description) return "configured";
  return name || description ? "partial" : "legacy";
}
