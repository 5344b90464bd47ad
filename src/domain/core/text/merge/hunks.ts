/** Replaces the parts of the base from `start` up to, but not including, `end`. */
export interface Hunk {
  readonly start: number;
  end: number;
  readonly lines: string[];
}

/** A larger table would take a phone longer than an author waits. */
const MAX_TABLE_CELLS = 250_000;

/**
 * What leads from one list of lines to another. Of several ways, it is the one that keeps most lines,
 * or those that weigh most.
 */
export function hunksBetween(
  base: readonly string[],
  other: readonly string[],
  weightOf: (line: string) => number = () => 1,
): Hunk[] {
  const shorter = Math.min(base.length, other.length);
  let prefix = 0;
  while (prefix < shorter && base[prefix] === other[prefix]) prefix++;
  let suffix = 0;
  while (suffix < shorter - prefix && base.at(-1 - suffix) === other.at(-1 - suffix)) suffix++;
  const from = base.slice(prefix, base.length - suffix);
  const to = other.slice(prefix, other.length - suffix);
  if (from.length === 0 && to.length === 0) return [];
  const isSmall = from.length * to.length <= MAX_TABLE_CELLS;
  const hunks = isSmall ? hunksByTable(from, to, weightOf) : hunksByAnchors(from, to, weightOf);
  return hunks.map(movedBy(prefix));
}

const movedBy =
  (by: number) =>
  ({ start, end, lines }: Hunk): Hunk => ({ start: start + by, end: end + by, lines });

function hunksByTable(
  from: readonly string[],
  to: readonly string[],
  weightOf: (line: string) => number,
): Hunk[] {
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
      open = { start: i, end: i, lines: [] };
      hunks.push(open);
    }
    // An insertion wins ties, as on every other device.
    if (line !== undefined && (i === from.length || common(i, j + 1) >= common(i + 1, j))) {
      open.lines.push(line);
      j++;
    } else {
      i++;
      open.end = i;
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

/** The places of one line in both texts. */
type Anchor = readonly [at: number, otherAt: number];

/** Long texts are compared piece by piece, between the lines that they surely have in common. */
function hunksByAnchors(
  from: readonly string[],
  to: readonly string[],
  weightOf: (line: string) => number,
): Hunk[] {
  const unique = anchorsOf(from, to);
  const anchors = unique.length > 0 ? unique : anchorsOf(numbered(from), numbered(to));
  if (anchors.length === 0) return [{ start: 0, end: from.length, lines: [...to] }];
  const hunks: Hunk[] = [];
  let [start, otherStart] = [0, 0];
  for (const [at, otherAt] of [...anchors, [from.length, to.length] as const]) {
    const piece = hunksBetween(from.slice(start, at), to.slice(otherStart, otherAt), weightOf);
    for (const hunk of piece) hunks.push(movedBy(start)(hunk));
    [start, otherStart] = [at + 1, otherAt + 1];
  }
  return hunks;
}

/** The lines that each text has exactly once, without those that were moved. */
function anchorsOf(from: readonly string[], to: readonly string[]): readonly Anchor[] {
  const places = placesOfUnique(to);
  const common = [...placesOfUnique(from)].flatMap(([line, at]): Anchor[] => {
    const otherAt = places.get(line);
    return otherAt === undefined ? [] : [[at, otherAt]];
  });
  return longestRise(common);
}

export function placesOfUnique(lines: readonly string[]): ReadonlyMap<string, number> {
  const places = new Map<string, number>();
  const repeated = new Set<string>();
  lines.forEach((line, at) => {
    if (places.has(line)) repeated.add(line);
    places.set(line, at);
  });
  for (const line of repeated) places.delete(line);
  return places;
}

/** Makes each line unique: of equal ones, the first is taken for the first, and so on. */
function numbered(lines: readonly string[]): readonly string[] {
  const counts = new Map<string, number>();
  return lines.map((line) => {
    const count = (counts.get(line) ?? 0) + 1;
    counts.set(line, count);
    return `${count} ${line}`;
  });
}

/** The most anchors that come in the same order in both texts. They are given in that of the first. */
function longestRise(anchors: readonly Anchor[]): readonly Anchor[] {
  interface Rise {
    readonly anchor: Anchor;
    readonly before: Rise | undefined;
  }
  /** For each length, the rise that ends lowest. */
  const rises: Rise[] = [];
  for (const anchor of anchors) {
    let [low, high] = [0, rises.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((rises[middle]?.anchor[1] ?? 0) < anchor[1]) low = middle + 1;
      else high = middle;
    }
    rises[low] = { anchor, before: rises[low - 1] };
  }
  const longest: Anchor[] = [];
  for (let rise = rises.at(-1); rise; rise = rise.before) longest.push(rise.anchor);
  return longest.reverse();
}
