import { textStart } from "@/domain/core/text/cut-text";
import { oneLine } from "@/domain/core/text/one-line";

const DETAIL_MAX_LENGTH = 180;

/** The summary of a tool call as the line under its label. */
export function toolDetailLine(text: string): string {
  const line = oneLine(text);
  return line.length > DETAIL_MAX_LENGTH ? `${textStart(line, DETAIL_MAX_LENGTH - 3)}…` : line;
}
