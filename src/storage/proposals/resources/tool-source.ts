import { textStart } from "@/domain/core/text/cut-text";
import { groupedDigits } from "@/domain/core/text/grouped-digits";
import { AGENT_RESOURCE_TOOL_BODY_LIMIT, type CatalogEntryRead } from "./catalog-reader";
import type { BoundEntry } from "./descriptions";

/** What one call of a skill or material tool works on. Its reads fail once the run is stopped. */
export interface ResourceToolSource {
  readonly entries: readonly BoundEntry[];
  /** What was wrong with the bound libraries, as lines for the tool's result. */
  readonly diagnostics: readonly string[];
  read(entry: BoundEntry): Promise<CatalogEntryRead>;
}

/** The body to show; that of a truncated read ends in a note which says so. */
export function bookAttachedContent(read: CatalogEntryRead, body = read.content): string {
  if (!read.truncated) return body;
  const [limit, length] = [AGENT_RESOURCE_TOOL_BODY_LIMIT, read.originalLength].map(groupedDigits);
  const note = `\n\n[Quillmere：附件内容因 ${limit} 字符上限截断；原文 ${length} 字符。]`;
  return textStart(body, AGENT_RESOURCE_TOOL_BODY_LIMIT - note.length) + note;
}
