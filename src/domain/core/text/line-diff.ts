import { hunksBetween } from "./merge/hunks";

export interface LineDiffRow {
  readonly kind: "context" | "removed" | "added";
  readonly text: string;
  /** Line numbers begin at 1; a line has none in the text that lacks it. */
  readonly beforeLine: number | null;
  readonly afterLine: number | null;
}

export interface LineDiff {
  readonly rows: readonly LineDiffRow[];
  readonly additions: number;
  readonly deletions: number;
}

/** Compares two texts line by line. Every line of both stands in the rows, in its own order. */
export function agentLineDiff(before: string, after: string): LineDiff {
  const [old, current] = [linesOf(before), linesOf(after)];
  const rows: LineDiffRow[] = [];
  let [beforeLine, afterLine] = [0, 0];
  let [additions, deletions] = [0, 0];
  const keepUntil = (end: number) => {
    for (const text of current.slice(afterLine, end)) {
      rows.push({ kind: "context", text, beforeLine: ++beforeLine, afterLine: ++afterLine });
    }
  };
  // Compared backwards, as an insertion wins ties there: a new line follows the one that it replaces.
  for (const { start, end, lines: removed } of hunksBetween(current, old)) {
    keepUntil(start);
    for (const text of removed) {
      rows.push({ kind: "removed", text, beforeLine: ++beforeLine, afterLine: null });
    }
    for (const text of current.slice(start, end)) {
      rows.push({ kind: "added", text, beforeLine: null, afterLine: ++afterLine });
    }
    additions += end - start;
    deletions += removed.length;
  }
  keepUntil(current.length);
  return { rows, additions, deletions };
}

/** A line break at the very end begins no further line. */
function linesOf(text: string): string[] {
  const lines = text.replaceAll("\r\n", "\n").split("\n");
  if (lines.at(-1) === "") lines.pop();
  return lines;
}
