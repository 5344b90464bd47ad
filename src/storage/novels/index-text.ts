import { sameEntries } from "@/domain/core/lists/in-order";
import { atOnce } from "@/domain/core/steps";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { inSlices } from "@/storage/files/slices";

const INDENT = "  ";
const RECORDS_PER_RUN = 50;

interface WrittenRun {
  readonly records: readonly unknown[];
  readonly depth: number;
  readonly text: string;
}

/**
 * Serializes an index exactly as `serializeJson` does. A large novel's has 15 million characters,
 * so the text of each run of records is cached, and reused while its records keep their identity.
 */
export class IndexTexts {
  /** Keyed weakly by the first record of each run. */
  private runs = new WeakMap<object, WrittenRun>();
  private runsBefore = this.runs;

  textOf(index: LongWorkspaceIndex): string {
    // Only the last index's runs are kept: a deletion shifts all later runs, whose records live on.
    this.runs = new WeakMap();
    const pieces = atOnce(this.valuePieces(index, 0));
    this.runsBefore = this.runs;
    // Joined once: the phone's engine copies both halves whenever two texts are added up.
    return [...pieces, "\n"].join("");
  }

  /**
   * Caches the texts of an index without holding up typing: the first `textOf` since the start would
   * take a third of a second for a large novel, and a second on a phone.
   */
  async prepare(index: LongWorkspaceIndex): Promise<void> {
    await inSlices(this.valuePieces(index, 0));
  }

  private *valuePieces(value: unknown, depth: number): Generator<void, string[]> {
    if (typeof value !== "object" || value === null) return [JSON.stringify(value)];
    return Array.isArray(value)
      ? yield* this.listPieces(value, depth)
      : yield* this.recordPieces(value, depth);
  }

  private *recordPieces(record: object, depth: number): Generator<void, string[]> {
    const lines: string[][] = [];
    for (const [name, value] of Object.entries(record)) {
      if (value === undefined) continue;
      const pieces = yield* this.valuePieces(value, depth + 1);
      lines.push([`${INDENT.repeat(depth + 1)}${JSON.stringify(name)}: `, ...pieces]);
    }
    return enclosed("{", lines, "}", depth);
  }

  private *listPieces(list: readonly unknown[], depth: number): Generator<void, string[]> {
    const runs: string[][] = [];
    for (let start = 0; start < list.length; start += RECORDS_PER_RUN) {
      runs.push([this.runText(list.slice(start, start + RECORDS_PER_RUN), depth)]);
      yield;
    }
    return enclosed("[", runs, "]", depth);
  }

  private runText(records: readonly unknown[], depth: number): string {
    const [first] = records;
    if (typeof first !== "object" || first === null) return entriesText(records, depth);
    const known = this.runsBefore.get(first);
    const isKnown = known?.depth === depth && sameEntries(known.records, records);
    const text = isKnown ? known.text : entriesText(records, depth);
    this.runs.set(first, { records, depth, text });
    return text;
  }
}

function enclosed(open: string, parts: string[][], close: string, depth: number): string[] {
  if (parts.length === 0) return [open + close];
  const inside = parts.flatMap((part, place) => [place === 0 ? "\n" : ",\n", ...part]);
  return [open, ...inside, `\n${INDENT.repeat(depth)}${close}`];
}

/** The lines between a list's brackets. Nesting the list `depth` times makes JSON indent them. */
function entriesText(list: readonly unknown[], depth: number): string {
  let nested: unknown = list;
  let bracketLines = "[\n".length;
  for (let level = 1; level <= depth; level += 1) {
    nested = [nested];
    bracketLines += level * INDENT.length + "[\n".length;
  }
  return JSON.stringify(nested, null, INDENT).slice(bracketLines, -bracketLines);
}
