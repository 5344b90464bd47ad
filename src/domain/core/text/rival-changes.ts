import type { Hunk } from "./hunks";
import { bothCorrections, isCorrection } from "./sentence-changes";

/** What stays of a sentence that both sides have changed. */
export type Winner = "the change" | "both";

interface Rivals {
  readonly own: readonly Hunk[];
  readonly others: readonly Hunk[];
}

/** What both sides have changed in the same paragraphs, in order, without what gives way. */
export function settledChanges(
  base: readonly string[],
  rivals: Rivals,
  winner: Winner,
): readonly Hunk[] {
  const [left, holders] = carriedOver(base, rivals.own, rivals.others);
  const [rest, own] = carriedOver(base, holders, left);
  const others = rest.map((change) => {
    const at = own.findIndex((mine) => change.start < change.end && isWithin(change, mine));
    const rival = own[at];
    const correction = correctionOf(base, change);
    // Beside a removal, what was written anew stays.
    if (!rival || (rival.lines.length === 0 && !correction)) return change;
    const givesWay = { ...change, lines: [] };
    if (winner === "the change") return givesWay;
    const ownCorrection = correctionOf(base, rival);
    if (!correction || !ownCorrection) return change;
    const both = bothCorrections(base[change.start] ?? "", ownCorrection, correction);
    if (both === undefined) return change;
    own[at] = { ...rival, lines: [both] };
    return givesWay;
  });
  return [...own, ...others].sort((a, b) => a.start - b.start || a.end - b.end);
}

/**
 * A line that the others have continued, or joined to another, may still hold what a change replaces.
 * Such changes go into the others'. Returned are those that are left, and the others.
 */
function carriedOver(
  base: readonly string[],
  changes: readonly Hunk[],
  others: readonly Hunk[],
): readonly [left: Hunk[], others: Hunk[]] {
  const left: Hunk[] = [];
  const holders = [...others];
  for (const change of changes) {
    const old = base.slice(change.start, change.end).join("");
    const holdsOld = (other: Hunk) => {
      if (!isWithin(change, other)) return false;
      const text = other.lines.join("");
      const isLonger = !isWithin(other, change) || text.startsWith(old);
      return isLonger && text.split(old).length === 2;
    };
    const at = old.trim() === "" ? -1 : holders.findIndex(holdsOld);
    const holder = holders[at];
    if (holder) {
      const text = holder.lines.join("").replace(old, () => change.lines.join(""));
      holders[at] = { ...holder, lines: [text] };
    } else {
      left.push(change);
    }
  }
  return [left, holders];
}

const isWithin = (inner: Hunk, outer: Hunk) => outer.start <= inner.start && inner.end <= outer.end;

/** What a change has made of a sentence that it only corrects. */
function correctionOf(base: readonly string[], { start, end, lines }: Hunk): string | undefined {
  const [sentence = "", corrected = ""] = [base[start], lines[0]];
  const isOne = end - start === 1 && lines.length === 1;
  return isOne && isCorrection(sentence, corrected) ? corrected : undefined;
}
