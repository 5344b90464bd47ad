/*
 * Shortens a long text to its beginning and end, with a row between them that tells how many
 * characters are missing. A text over the character limit is first cut to half the limit at either
 * end, and both ends are then limited by lines.
 */
import { textEnd, textStart } from "@/domain/core/text/cut-text";

export type DiffWindowRow =
  | {
      readonly kind: "line";
      readonly key: string;
      /** Null for the lines after an omission. */
      readonly lineNumber: number | null;
      readonly text: string;
    }
  | { readonly kind: "omission"; readonly key: string; readonly omittedCharacters: number };

export interface DiffWindow {
  readonly rows: readonly DiffWindowRow[];
  readonly omittedCharacters: number;
}

export interface DiffWindowLimits {
  readonly maxCharacters?: number | undefined;
  readonly maxLines?: number | undefined;
}

/** Shows a text whole, or its beginning and its end when it is long. */
export function createAgentDiffWindow(text: string, limits: DiffWindowLimits = {}): DiffWindow {
  const maxCharacters = limitOr(4000, limits.maxCharacters, 200);
  // The minimum also protects the tail below: a limit of 1 would halve to 0, and slicing from
  // minus 0 returns every line.
  const maxLines = limitOr(28, limits.maxLines, 4);
  const isLong = text.length > maxCharacters;
  const lines = text.split("\n");
  if (!isLong && lines.length <= maxLines) {
    return { rows: numberedLines(lines), omittedCharacters: 0 };
  }

  const half = Math.floor(maxCharacters / 2);
  // A cut by characters can fall inside a line, so the last line here and the first of the ending
  // may be fragments.
  const beginning = isLong ? textStart(text, half).split("\n") : lines;
  const ending = isLong ? textEnd(text, half).split("\n") : lines;
  // An odd limit favours the beginning: 5 gives 3 lines here and 2 at the end.
  const head = beginning.slice(0, Math.ceil(maxLines / 2));
  const tail = ending.slice(-Math.floor(maxLines / 2));
  const shown = head.join("\n").length + tail.join("\n").length;
  // Line breaks next to the gap count as left out.
  const omittedCharacters = Math.max(text.length - shown, 1);
  return {
    omittedCharacters,
    rows: [
      ...numberedLines(head),
      { kind: "omission", key: `omission:${omittedCharacters}`, omittedCharacters },
      ...tail.map(
        (line, at): DiffWindowRow => ({
          kind: "line",
          key: `tail:${at}:${line.length}`,
          lineNumber: null,
          text: line,
        }),
      ),
    ],
  };
}

/**
 * Fractions, NaN and values below the minimum give the fallback, not the nearest allowed value.
 */
function limitOr(fallback: number, given: number | undefined, minimum: number): number {
  return given !== undefined && Number.isInteger(given) && given >= minimum ? given : fallback;
}

function numberedLines(lines: readonly string[]): DiffWindowRow[] {
  // The prefix differs from that of the tail, so equal lines at both ends keep distinct keys.
  return lines.map((text, at) => ({
    kind: "line",
    key: `1:${at}:${text.length}`,
    lineNumber: at + 1,
    text,
  }));
}
