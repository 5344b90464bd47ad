import { endedText } from "@/domain/core/text/merge/ended-text";
import { type Hunk, hunksBetween } from "@/domain/core/text/merge/hunks";

/** Merges two changed texts line by line. Null when the changes collide. */
export function mergeSyncText(base: string, local: string, remote: string): string | null {
  if (local === remote || remote === base) return local;
  if (local === base) return remote;
  const baseLines = linesOf(base);
  const taken = hunksBetween(baseLines, linesOf(local));
  for (const hunk of hunksBetween(baseLines, linesOf(remote))) {
    const touched = taken.find((other) => touch(other, hunk));
    if (touched === undefined) taken.push(hunk);
    else if (!isSameChange(touched, hunk)) return null;
  }
  return applyHunks(baseLines, taken);
}

/**
 * Keeps the changes of both texts. Where they collide, only the chosen one's. Null when that has changed
 * nothing but line ends.
 */
export function adoptSyncText(base: string, chosen: string, other: string): string | null {
  const [baseLines = [], ...sides] = [base, chosen, other].map((text) => {
    const { body } = endedText(text);
    return linesOf(body && `${body}\n`); // so that a last line equals itself when others follow it
  });
  const [taken = [], incoming = []] = sides.map((lines) =>
    hunksBetween(baseLines, lines, lengthOf),
  );
  if (taken.length === 0) return null;
  const kept = incoming.filter(
    (hunk) => !taken.some((own) => touch(own, hunk) && !isAddedBeside(own, hunk)),
  );
  const { body } = endedText(applyHunks(baseLines, [...taken, ...kept]));
  const text = body + endedText(chosen).end;
  return chosen.includes("\r\n") ? text.replaceAll("\n", "\r\n") : text;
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

/** What is inserted beside replaced lines has its place there. */
function isAddedBeside({ start, end }: Hunk, inserted: Hunk): boolean {
  const isAtEdge = inserted.start === start || inserted.start === end;
  return start < end && inserted.start === inserted.end && isAtEdge;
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
