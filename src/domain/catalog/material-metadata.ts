/*
 * Works out the name and description under which a material is listed, and notes where each came
 * from. Configured values from the parsed Markdown win; otherwise the name falls back to the title
 * and then the id, the description to an excerpt of the body and then a fixed sentence. Both end
 * in materialPreview, which folds white space before it cuts, so the limit applies to the text as
 * shown.
 */
import { cutText } from "@/domain/core/text/cut-text";
import { isFieldLine, splitLines } from "./entry-lines";
import { parseMaterialMarkdown } from "./material-markdown";

const MATERIAL_NAME_PREVIEW_LENGTH = 80;
const MATERIAL_DESCRIPTION_PREVIEW_LENGTH = 160;

const CODE_FENCE = /^(```|~~~)/;
const HEADING_OR_BREAK = /^#{1,6}\s|^([-*_]\s*){3,}$/;

/** How a material is shown in a list. */
export interface MaterialMetadata {
  readonly name: string;
  readonly description: string;
  readonly nameSource: "configured" | "title" | "id";
  readonly descriptionSource: "configured" | "excerpt" | "fallback";
}

export function resolveMaterialMetadata(entry: {
  readonly id: string;
  readonly title: string;
  readonly content: string;
}): MaterialMetadata {
  const { name, description, body } = parseMaterialMarkdown(entry.content);
  // Trimmed before the fallback, so a title of spaces alone yields the id, with "id" as its
  // source.
  const title = entry.title.trim();
  const excerpt = description ? "" : bodyExcerpt(body);
  return {
    name: materialPreview(name || title || entry.id, MATERIAL_NAME_PREVIEW_LENGTH),
    description: materialPreview(
      description || excerpt || "暂无说明，可读取原文了解内容",
      MATERIAL_DESCRIPTION_PREVIEW_LENGTH,
    ),
    nameSource: name ? "configured" : title ? "title" : "id",
    descriptionSource: description ? "configured" : excerpt ? "excerpt" : "fallback",
  };
}

/** The text on one line, of at most `most` units. */
export function materialPreview(text: string, most: number): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
  return cutText(text.replace(/[\s\u0000-\u001F\u007F]+/g, " ").trim(), most);
}

/** The first paragraph of prose, without its markup. */
function bodyExcerpt(body: string): string {
  const collected: string[] = [];
  let isInFence = false;
  for (const untrimmed of splitLines(body)) {
    const line = untrimmed.trim();
    const isFence = CODE_FENCE.test(line);
    if (isFence) isInFence = !isInFence;
    // Skipped before the paragraph test, so a code block doesn't end an excerpt: prose directly
    // before and after it is joined. An unclosed fence hides the rest of the body.
    if (isFence || isInFence) continue;
    // These lines are passed over until prose is found, and end it afterwards: "# A", "", "one",
    // "two", "", "three" gives "one two".
    if (line === "" || HEADING_OR_BREAK.test(line) || isFieldLine(line)) {
      if (collected.length > 0) break;
      continue;
    }
    const prose = withoutMarkup(line);
    if (prose.trim() !== "") collected.push(prose);
    if (collected.join(" ").length >= MATERIAL_DESCRIPTION_PREVIEW_LENGTH) break;
  }
  return materialPreview(collected.join(" "), MATERIAL_DESCRIPTION_PREVIEW_LENGTH);
}

function withoutMarkup(line: string): string {
  // Images go before links, or `![a](b)` would leave "!a" behind.
  return line
    .replace(/!\[[^\]]*\]\([^)]*\)/g, "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/^(>\s*|[-*+]\s+|\d+\.\s+)/, "")
    .replace(/<[^>]*>/g, "")
    .replace(/[*_`]/g, "");
}
