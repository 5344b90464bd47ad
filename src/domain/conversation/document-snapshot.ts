import type { DocumentSnapshot } from "@/domain/agent/run-request";
import { textEnd, textStart } from "@/domain/core/text/cut-text";

const PART_LENGTH = 10_000;
const OMISSION_NOTE = "\n\n<!-- 中间内容因 MVP 上下文限制已省略 -->\n\n";

/** The open document for a prompt: whole, or the start and the end of a long one. */
export function createDocumentSnapshot(text: string): DocumentSnapshot {
  const truncated = text.length > 2 * PART_LENGTH;
  const content = truncated
    ? `${textStart(text, PART_LENGTH)}${OMISSION_NOTE}${textEnd(text, PART_LENGTH)}`
    : text;
  return { content, originalLength: text.length, truncated };
}
