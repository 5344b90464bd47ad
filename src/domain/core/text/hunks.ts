/** Replaces the parts of the base from `start` up to, but not including, `end`. */
export interface Hunk {
  readonly start: number;
  end: number;
  readonly lines: string[];
}

/** The table of the comparison has about this many cells at most. */
const MAX_LINE_PAIRS = 2_000_000;

/**
 * What leads from one list of lines to another. Null when they differ in too many. Of several ways,
 * it is the one that keeps most lines, or those that weigh most.
 */
export function hunksBetween(
  base: readonly string[],
  other: readonly string[],
  weightOf: (line: string) => number = () => 1,
): Hunk[] | null {
  const shorter = Math.min(base.length, other.length);
  let prefix = 0;
  while (prefix < shorter && base[prefix] === other[prefix]) prefix++;
  let suffix = 0;
  while (suffix < shorter - prefix && base.at(-1 - suffix) === other.at(-1 - suffix)) suffix++;
  const from = base.slice(prefix, base.length - suffix);
  const to = other.slice(prefix, other.length - suffix);
  if (from.length * to.length > MAX_LINE_PAIRS) return null;

  const common = commonWeights(from, to, weightOf);
  const hunks: Hunk[] = [];
  let open: Hunk | undefined;
  for (let i = 0, j = 0; i < from.length || j < to.length; ) {
    const line = to[j];
    if (from[i] === line) {
      open = undefined;
      i++;
      j++;
      continue;
    }
    if (open === undefined) {
      open = { start: prefix + i, end: prefix + i, lines: [] };
      hunks.push(open);
    }
    // An insertion wins ties, as on every other device.
    if (line !== undefined && (i === from.length || common(i, j + 1) >= common(i + 1, j))) {
      open.lines.push(line);
      j++;
    } else {
      i++;
      open.end = prefix + i;
    }
  }
  return hunks;
}

/** The weight of the heaviest common subsequence of `from` after i and `to` after j. */
function commonWeights(
  from: readonly string[],
  to: readonly string[],
  weightOf: (line: string) => number,
) {
  const width = to.length + 1;
  const table = new Uint32Array((from.length + 1) * width);
  for (let i = from.length - 1; i >= 0; i--) {
    const weight = weightOf(from[i] ?? "");
    for (let j = to.length - 1; j >= 0; j--) {
      const cell = i * width + j;
      table[cell] =
        from[i] === to[j]
          ? (table[cell + width + 1] ?? 0) + weight
          : Math.max(table[cell + width] ?? 0, table[cell + 1] ?? 0);
    }
  }
  return (i: number, j: number) => table[i * width + j] ?? 0;
}
