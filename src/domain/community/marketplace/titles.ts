import { QuillmereError } from "@/domain/core/app-error";
import { textStart } from "@/domain/core/text/cut-text";

const TITLE_MAX_LENGTH = 256;
const NUMBER_LIMIT = 100_000;

/** The title itself, or the first of "title (2)", "title (3)"… that is not in use. */
export function nextMarketplaceTitle(wanted: string, inUse: readonly string[]): string {
  return new FreeTitles(inUse).take(wanted);
}

/** Gives what `nextMarketplaceTitle` would, for thousands of titles in a row. */
export class FreeTitles {
  private readonly inUse: Set<string>;
  /**
   * How far the search has come, by the candidate with which it began among numbers of one length.
   * Titles that differ only in what the cut removes share their candidates, and so their progress.
   */
  private readonly nextNumber = new Map<string, number>();

  constructor(inUse: readonly string[] = []) {
    this.inUse = new Set(inUse);
  }

  take(wanted: string): string {
    const title = this.inUse.has(wanted) ? this.firstFree(wanted) : wanted;
    this.inUse.add(title);
    return title;
  }

  private firstFree(wanted: string): string {
    for (let first = 2, end = 10; end <= NUMBER_LIMIT; first = end, end *= 10) {
      const key = numbered(wanted, first);
      let number = this.nextNumber.get(key) ?? first;
      while (number < end && this.inUse.has(numbered(wanted, number))) number += 1;
      this.nextNumber.set(key, number);
      if (number < end) return numbered(wanted, number);
    }
    throw new QuillmereError("storage", "无法为技能分配唯一名称。");
  }
}

function numbered(title: string, number: number): string {
  const suffix = ` (${number})`;
  return textStart(title, TITLE_MAX_LENGTH - suffix.length) + suffix;
}
