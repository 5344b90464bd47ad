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

type Change = Pick<LineDiffRow, "kind" | "text">;

/** The LCS table grows with the product of both lengths; this limits it to one megabyte. */
const MAX_TABLE_CELLS = 250_000;
const MAX_TABLE_SIDES = 10_000;

/** Compares two texts line by line. Every line of both stands in the rows, in its own order. */
export function agentLineDiff(before: string, after: string): LineDiff {
  const old = linesOf(before);
  const current = linesOf(after);
  const shorter = Math.min(old.length, current.length);
  let start = 0;
  while (start < shorter && old[start] === current[start]) start++;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === current.at(-1 - end)) end++;

  const same = (text: string): Change => ({ kind: "context", text });
  const changes = [
    ...old.slice(0, start).map(same),
    ...changesBetween(
      old.slice(start, old.length - end),
      current.slice(start, current.length - end),
    ),
    ...old.slice(old.length - end).map(same),
  ];
  return numbered(changes);
}

/** A line break at the very end begins no further line. */
function linesOf(text: string): string[] {
  const lines = text.replaceAll("\r\n", "\n").split("\n");
  if (lines.at(-1) === "") lines.pop();
  return lines;
}

function changesBetween(old: readonly string[], current: readonly string[]): Change[] {
  const removed = (text: string): Change => ({ kind: "removed", text });
  const added = (text: string): Change => ({ kind: "added", text });
  const cells = old.length * current.length;
  if (cells > MAX_TABLE_CELLS || old.length + current.length > MAX_TABLE_SIDES) {
    return [...old.map(removed), ...current.map(added)];
  }

  const common = commonLines(old, current);
  const changes: Change[] = [];
  let i = 0;
  let j = 0;
  while (i < old.length || j < current.length) {
    const gone = old[i];
    const come = current[j];
    if (gone !== undefined && gone === come) {
      changes.push({ kind: "context", text: gone });
      i++;
      j++;
    } else if (
      gone !== undefined &&
      // On a tie the removal comes first, so that a new line follows the one that it replaces.
      (come === undefined || common(i + 1, j) >= common(i, j + 1))
    ) {
      changes.push(removed(gone));
      i++;
    } else if (come !== undefined) {
      changes.push(added(come));
      j++;
    }
  }
  return changes;
}

/** Returns a lookup of the longest common subsequence, starting at any line of each text. */
function commonLines(old: readonly string[], current: readonly string[]) {
  const width = current.length + 1;
  const table = new Uint32Array((old.length + 1) * width);
  const common = (i: number, j: number) => table[i * width + j] ?? 0;
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = current.length - 1; j >= 0; j--) {
      table[i * width + j] =
        old[i] === current[j]
          ? 1 + common(i + 1, j + 1)
          : Math.max(common(i + 1, j), common(i, j + 1));
    }
  }
  return common;
}

function numbered(changes: readonly Change[]): LineDiff {
  let beforeLine = 0;
  let afterLine = 0;
  let unchanged = 0;
  const rows = changes.map(({ kind, text }): LineDiffRow => {
    if (kind !== "added") beforeLine++;
    if (kind !== "removed") afterLine++;
    if (kind === "context") unchanged++;
    return {
      kind,
      text,
      beforeLine: kind === "added" ? null : beforeLine,
      afterLine: kind === "removed" ? null : afterLine,
    };
  });
  return { rows, additions: afterLine - unchanged, deletions: beforeLine - unchanged };
}
