import { type Hunk, hunksBetween } from "@/domain/core/text/hunks";

/** Merges two changed texts line by line. Null when the changes collide or are too large. */
export function mergeSyncText(base: string, local: string, remote: string): string | null {
  if (local === remote || remote === base) return local;
  if (local === base) return remote;
  const baseLines = linesOf(base);
  const taken = hunksBetween(baseLines, linesOf(local));
  const incoming = taken && hunksBetween(baseLines, linesOf(remote));
  if (taken === null || incoming === null) return null;
  for (const hunk of incoming) {
    const touched = taken.find((other) => touch(other, hunk));
    if (touched === undefined) taken.push(hunk);
    else if (!isSameChange(touched, hunk)) return null;
  }
  return applyHunks(baseLines, taken);
}

/**
 * Keeps the changes of both texts. Where they collide, only the chosen one's. Null when they are too
 * large.
 */
export function adoptSyncText(base: string, chosen: string, other: string): string | null {
  // With one more line feed, a last line equals itself when others follow it.
  const [baseLines = [], ...sides] = [base, chosen, other].map((text) => linesOf(`${text}\n`));
  const [taken, incoming] = sides.map((lines) => hunksBetween(baseLines, lines, lengthOf));
  if (!taken || !incoming) return null;
  const kept = incoming.filter((hunk) => !taken.some((own) => collide(own, hunk)));
  return applyHunks(baseLines, [...taken, ...kept]).slice(0, -1);
}

const lengthOf = ({ length }: string) => length;

/** Each line keeps its line feed. */
function linesOf(text: string): readonly string[] {
  return text.match(/[^\n]*\n|[^\n]+/g) ?? [];
}

/** Replacements may meet at an edge; an insertion there has no certain place. */
function touch(a: Hunk, b: Hunk): boolean {
  const overlap = Math.min(a.end, b.end) - Math.max(a.start, b.start);
  return a.start === a.end || b.start === b.end ? overlap >= 0 : overlap > 0;
}

/** What is inserted beside a replaced line has its place there. */
function collide(a: Hunk, b: Hunk): boolean {
  const isOnePlace = a.start === b.start && a.end === b.end;
  return isOnePlace || (a.start < b.end && b.start < a.end);
}

function isSameChange(a: Hunk, b: Hunk): boolean {
  return a.start === b.start && a.end === b.end && a.lines.join("") === b.lines.join("");
}

function applyHunks(base: readonly string[], hunks: readonly Hunk[]): string {
  const parts: (readonly string[])[] = [];
  let position = 0;
  for (const { start, end, lines } of [...hunks].sort(
    (a, b) => a.start - b.start || a.end - b.end,
  )) {
    parts.push(base.slice(position, start), lines);
    position = end;
  }
  return [...parts, base.slice(position)].flat().join("");
}
