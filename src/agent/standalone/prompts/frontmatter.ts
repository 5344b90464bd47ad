import { parse as parseYaml } from "yaml";
import { err, ok, type Result, toError } from "@/agent/standalone/results/result";
import { type JsonRecord, record } from "@/agent/transport/http/json-values";

export interface MarkdownFile {
  readonly frontmatter: JsonRecord;
  /** Trimmed only when there is a frontmatter block. */
  readonly body: string;
}

const OPENING = "---";
const CLOSING = "\n---";

export function parseFrontmatter(given: string): Result<MarkdownFile> {
  const text = given.replace(/\r\n?/g, "\n");
  const end = text.startsWith(OPENING) ? text.indexOf(CLOSING, OPENING.length) : -1;
  if (end < 0) return ok({ frontmatter: {}, body: text });
  try {
    const frontmatter = record(parseYaml(text.slice(OPENING.length + 1, end)));
    return ok({ frontmatter, body: text.slice(end + CLOSING.length).trim() });
  } catch (failure) {
    return err(toError(failure));
  }
}
