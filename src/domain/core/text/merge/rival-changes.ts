import { type Hunk, hunksBetween } from "./hunks";
import type { Region } from "./regions";
import { bothCorrections, isJoined } from "./sentence-changes";

/** What stays of a sentence that both sides have changed. */
export type Winner = "the change" | "both";

/** What both sides have changed in the same paragraphs, in order, without what gives way. */
export function settledChanges(
  base: readonly string[],
  region: Region,
  winner: Winner,
): readonly Hunk[] {
  const obsolete =
    winner === "both" ? [] : region.own.filter((change) => isObsolete(base, change, region.others));
  const own = region.own.filter(
    (change) => !obsolete.includes(change) && !isJoined(base, change, obsolete),
  );
  const others = region.others.map((change) => {
    const at = own.findIndex((mine) => change.start < change.end && isWithin(change, mine));
    const rival = own[at];
    if (!rival) return change;
    const [correction, ownCorrection] = [correctionOf(base, change), correctionOf(base, rival)];
    const isReplacement = rival.lines.length > 0 && ownCorrection === undefined;
    // What was written anew only gives way to what else was written in its place.
    if (!correction && (!isReplacement || isAddition(base, change, rival))) return change;
    const givesWay = { ...change, lines: [] };
    if (winner === "the change") return givesWay;
    if (!correction || !ownCorrection) return change;
    const both = bothCorrections(base[change.start] ?? "", ownCorrection, correction);
    if (both === undefined) return change;
    own[at] = { ...rival, lines: [both] };
    return givesWay;
  });
  return [...own, ...others].sort((a, b) => a.start - b.start || a.end - b.end);
}

/** Whether a change only removes or corrects what the others have removed, or have written anew. */
function isObsolete(base: readonly string[], change: Hunk, others: readonly Hunk[]): boolean {
  const old = base.slice(change.start, change.end).join("");
  if (change.lines.length > 0 && !isSimilar(old, change.lines.join(""))) return false;
  return others.some(
    (other) =>
      isWithin(change, other) &&
      !isSimilar(old, other.lines.join("")) &&
      !isJoined(base, other, others),
  );
}

/** Whether most of a text's letters are still there, in order, and most of the other's are its own. */
function isSimilar(text: string, other: string): boolean {
  const longer = Math.max(text.length, other.length);
  if (Math.min(text.length, other.length) * 2 <= longer) return false;
  const changes = hunksBetween([...text], [...other]);
  const kept = changes.reduce((left, { start, end }) => left - (end - start), [...text].length);
  return kept * 2 > longer;
}

/** Whether more was written than a replacement takes. Only a whole new text takes the place of that, too. */
function isAddition(base: readonly string[], { start, end, lines }: Hunk, rival: Hunk): boolean {
  const isWholeText = rival.start === 0 && base.slice(rival.end).every((line) => line === "\n");
  return (
    !isWholeText &&
    (lines.includes("\n") || lines.join("").length > base.slice(start, end).join("").length * 2)
  );
}

const isWithin = (inner: Hunk, outer: Hunk) => outer.start <= inner.start && inner.end <= outer.end;

/** What a change has made of a sentence that it only corrects. */
function correctionOf(base: readonly string[], { start, end, lines }: Hunk): string | undefined {
  const [sentence = "", corrected] = [base[start], lines.join("")];
  return end - start === 1 && isSimilar(sentence, corrected) ? corrected : undefined;
}
