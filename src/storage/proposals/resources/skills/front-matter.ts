/*
 * Splits a skill's markdown into the fields of its header and the text below. A text without an
 * opening fence loads whole under its entry's title, one with a broken or unfilled header is
 * refused, and a complete one yields name, description and trimmed body.
 */
import { jsonStringIn, splitLines } from "@/domain/catalog/entry-lines";
import type { CatalogEntryRead } from "@/storage/proposals/resources/catalog-reader";

/**
 * The lazy group ends at the first closing fence, so a later "---" stays in the body. A line break
 * must follow that fence: a text that ends right on it doesn't match.
 */
const FRONT_MATTER = /^\uFEFF?---\r?\n(.*?)\r?\n---\r?\n/s;
const FIELD_LINE = /^([A-Za-z][\w-]*):(.*)$/s;

/** `diagnostics` are lines for the tool's result; a skill without any was loaded completely. */
export type LoadedSkill = { readonly diagnostics: readonly string[] } & (
  | { readonly valid: false; readonly message: string }
  | {
      readonly valid: true;
      readonly name: string;
      readonly description: string;
      readonly body: string;
    }
);

/** More lenient than the editor's check: a skill from before front matter still loads. */
export function parseSkillMarkdown(read: CatalogEntryRead): LoadedSkill {
  const { content, descriptor } = read;
  const cut = read.truncated ? ["[content-truncated] 技能正文超过单次工具读取上限。"] : [];
  if (!/^\uFEFF?---\r?\n/.test(content)) {
    return {
      valid: true,
      name: descriptor.entryTitle,
      description: descriptor.description,
      body: content,
      diagnostics: [
        "[legacy-skill-format] 旧技能正文没有 frontmatter，本次按兼容格式加载。",
        ...cut,
      ],
    };
  }
  const header = FRONT_MATTER.exec(content);
  if (!header) return invalid("技能 frontmatter 分隔符不完整。");
  const fields = fieldsIn(header[1] ?? "");
  const name = fields.get("name");
  const description = fields.get("description");
  const body = content.slice(header[0].length).trim();
  // Values are trimmed by now, so a blank one counts as missing.
  if (!name || !description || !body) {
    return invalid("技能 frontmatter 缺少 name、description 或非空正文。");
  }
  return { valid: true, name, description, body, diagnostics: cut };
}

/** What a skill is for, as its header says; empty when it doesn't. */
export function skillDescriptionIn(content: string): string {
  const header = FRONT_MATTER.exec(content)?.[1] ?? "";
  return fieldsIn(header).get("description") ?? "";
}

function fieldsIn(frontMatter: string): ReadonlyMap<string, string> {
  const fields = new Map<string, string>();
  for (const line of splitLines(frontMatter)) {
    const [, key, value = ""] = FIELD_LINE.exec(line) ?? [];
    // Lines that aren't fields are skipped, and the last of two equal keys wins.
    if (key) fields.set(key, unquoted(value.trim()).trim());
  }
  return fields;
}

function unquoted(value: string): string {
  // Without a JSON string, only a matching pair of quotes is removed: '文风' becomes 文风, while "文风'
  // stays as it is.
  return jsonStringIn(value) ?? /^(["'])(.*)\1$/s.exec(value)?.[2] ?? value;
}

function invalid(message: string): LoadedSkill {
  return { valid: false, message, diagnostics: [`[entry-format-invalid] ${message}`] };
}
