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
  const carried = carriedOver(base, rivals);
  const own = [...carried.own];
  const others = carried.others.map((change) => {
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

/** A line that others have continued, or joined to another, may still hold what the change replaces. */
function carriedOver(base: readonly string[], rivals: Rivals): Rivals {
  const own: Hunk[] = [];
  const others = [...rivals.others];
  for (const change of rivals.own) {
    const old = base.slice(change.start, change.end).join("");
    const holdsOld = (other: Hunk) => {
      const text = other.lines.join("");
      const isLonger = !isWithin(other, change) || text.startsWith(old);
      return isWithin(change, other) && isLonger && text.split(old).length === 2;
    };
    const at = others.findIndex(holdsOld);
    const holder = others[at];
    if (holder && old.trim() !== "") {
      const text = holder.lines.join("").replace(old, () => change.lines.join(""));
      others[at] = { ...holder, lines: [text] };
    } else {
      own.push(change);
    }
  }
  return { own, others };
}

const isWithin = (inner: Hunk, outer: Hunk) => outer.start <= inner.start && inner.end <= outer.end;

/** What a change has made of a sentence that it only corrects. */
function correctionOf(base: readonly string[], { start, end, lines }: Hunk): string | undefined {
  const [sentence = "", corrected = ""] = [base[start], lines[0]];
  const isOne = end - start === 1 && lines.length === 1;
  return isOne && isCorrection(sentence, corrected) ? corrected : undefined;
}
