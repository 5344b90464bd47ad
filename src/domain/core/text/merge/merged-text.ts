import type { Hunk } from "./hunks";

/** The base with the changes of both sides. A paragraph stays one when its neighbours are gone or joined. */
export class MergedText {
  private readonly parts: string[] = [];
  private position = 0;
  /** The place in the base from which on a new line begins. */
  private lineStart = Number.POSITIVE_INFINITY;
  private readonly lineBreak: string;

  constructor(private readonly base: readonly string[]) {
    const isEmptyLine = (at: number) => base[at] === "\n" && isLineStart(base, at);
    const hasEmptyLines = base.some((_, at) => isEmptyLine(at) && at < base.length - 1);
    this.lineBreak = hasEmptyLines ? "\n\n" : "\n";
  }

  /** Changes come in the order of their places, and may overlap. */
  apply(change: Hunk): void {
    const { start, end, lines } = change;
    this.keepUntil(start);
    if (isParagraph(this.base, change)) this.lineStart = start;
    this.add(lines, start);
    if (removesParagraph(this.base, change)) this.lineStart = end;
    this.position = Math.max(this.position, end);
  }

  end(): string {
    this.keepUntil(this.base.length);
    return this.parts.join("");
  }

  private keepUntil(end: number): void {
    this.add(this.base.slice(this.position, end), this.position);
    this.position = Math.max(this.position, end);
  }

  private add(sentences: readonly string[], place: number): void {
    if (sentences.length === 0) return;
    const isInLine = !(this.parts.at(-1) ?? "\n").endsWith("\n");
    if (place >= this.lineStart) {
      if (isInLine && sentences[0] !== "\n") this.parts.push(this.lineBreak);
      this.lineStart = Number.POSITIVE_INFINITY;
    }
    this.parts.push(sentences.join(""));
  }
}

export const isLineStart = (base: readonly string[], at: number) =>
  at === 0 || base[at - 1] === "\n";

function isParagraph(base: readonly string[], { start, end, lines }: Hunk): boolean {
  const isEnded = lines.at(-1) === "\n" || base[start] === "\n";
  return start === end && isLineStart(base, start) && isEnded;
}

function removesParagraph(base: readonly string[], { start, end, lines }: Hunk): boolean {
  const removed = base.slice(start, end);
  const isWhole = isLineStart(base, start) && removed.at(-1) === "\n";
  return lines.length === 0 && isWhole && removed.some((line) => line !== "\n");
}
