import { countTableCells, MAX_TABLE_CELLS, opensTable, splitTableRow } from "./table";

/** One piece of a text in the small Markdown dialect of agents and authors. */
export type MarkdownBlock =
  | { readonly type: "code"; readonly content: string; readonly language: string }
  | { readonly type: "heading"; readonly content: string; readonly level: number }
  | { readonly type: "list"; readonly content: string; readonly marker: string }
  | { readonly type: "table"; readonly content: string; readonly cellCount: number }
  | { readonly type: "quote" | "paragraph"; readonly content: string };

export function parseBlocks(text: string): readonly MarkdownBlock[] {
  return parseMarkdown(text).blocks;
}

/** A parsed text with the offset of each block, so that parsing can resume. */
export interface ParsedMarkdown {
  readonly text: string;
  readonly blocks: readonly MarkdownBlock[];
  readonly starts: readonly number[];
}

/**
 * Parses a text. If it extends `earlier`, as a streamed reply does, finished blocks are reused and
 * only the tail is parsed, so the cost per batch does not grow with the reply.
 */
export function parseMarkdown(source: string, earlier?: ParsedMarkdown): ParsedMarkdown {
  const text = source.includes("\r") ? source.replace(/\r\n?/g, "\n") : source;
  const kept = earlier && continues(text, earlier.text) ? finishedBlocks(earlier) : 0;
  const blocks = earlier?.blocks.slice(0, kept) ?? [];
  const starts = earlier?.starts.slice(0, kept) ?? [];

  // With no block reused, start at 0: the earlier text's leading blank lines don't apply.
  let offset = kept === 0 ? 0 : (earlier?.starts[kept] ?? 0);
  const lines = text.slice(offset).split("\n");
  let cellsLeft = blocks.reduce((left, block) => left - cellsOf(block), MAX_TABLE_CELLS);
  for (let at = 0; at < lines.length; ) {
    const { block, end } = readBlock(lines, at, cellsLeft);
    if (block) {
      cellsLeft -= cellsOf(block);
      blocks.push(block);
      starts.push(offset);
    }
    for (; at < end; at += 1) offset += (lines[at]?.length ?? 0) + 1;
  }
  return { text, blocks, starts };
}

function cellsOf(block: MarkdownBlock): number {
  return block.type === "table" ? block.cellCount : 0;
}

// Comparing a slice is twenty times faster than `startsWith` on a text this long.
function continues(text: string, beginning: string): boolean {
  return text.slice(0, beginning.length) === beginning;
}

/**
 * How many blocks stay as they are whatever follows the text. A block's end is decided by the line
 * after it and one more, and the last line may still grow.
 */
function finishedBlocks({ text, starts }: ParsedMarkdown): number {
  let settled = text.length;
  for (let lines = 0; lines < 3 && settled > 0; lines += 1) {
    settled = text.lastIndexOf("\n", settled - 1);
  }
  let last = starts.length - 1;
  while (last > 0 && (starts[last] ?? 0) > settled + 1) last -= 1;
  return Math.max(last, 0);
}

interface ReadBlock {
  readonly block?: MarkdownBlock;
  /** The first line that does not belong to it. */
  readonly end: number;
}

const HEADING = /^(#{1,3})\s+(.+)$/s;
const LIST_ITEM = /^\s*([-*+]|\d+\.)\s+(.+)$/s;
/** What ends a running paragraph or table. A marker with nothing after it does, and is no item. */
const INTERRUPTION = /^(?:```|#{1,3}\s|>|\s*(?:[-*+]|\d+\.) )/;

function readBlock(lines: readonly string[], start: number, cellsLeft: number): ReadBlock {
  const line = lines[start] ?? "";
  if (isBlank(line)) return { end: start + 1 };
  if (line.startsWith("```")) return readCode(lines, start);

  const heading = HEADING.exec(line);
  if (heading) {
    const [, marks = "", content = ""] = heading;
    return { block: { type: "heading", content, level: marks.length }, end: start + 1 };
  }
  if (line.startsWith(">")) return readQuote(lines, start);

  const item = LIST_ITEM.exec(line);
  if (item) {
    const [, marker = "", content = ""] = item;
    return { block: { type: "list", content, marker }, end: start + 1 };
  }
  return opensTable(line, lines[start + 1])
    ? readTable(lines, start, cellsLeft)
    : readParagraph(lines, start);
}

function readCode(lines: readonly string[], start: number): ReadBlock {
  const language = /^```\s*([^\s`]*)/.exec(lines[start] ?? "")?.[1] ?? "";
  let end = start + 1;
  while (end < lines.length && !lines[end]?.startsWith("```")) end += 1;
  const content = lines.slice(start + 1, end).join("\n");
  return { block: { type: "code", content, language }, end: end + 1 };
}

function readQuote(lines: readonly string[], start: number): ReadBlock {
  let end = start + 1;
  while (lines[end]?.startsWith(">")) end += 1;
  const quoted = lines.slice(start, end).map((line) => line.replace(/^>\s?/, ""));
  return { block: { type: "quote", content: quoted.join("\n") }, end };
}

/** Once the message's tables would freeze the app, the others are shown as they are written. */
function readTable(lines: readonly string[], start: number, cellsLeft: number): ReadBlock {
  let end = start + 2;
  while (!isInterrupted(lines, end) && splitTableRow(lines[end] ?? "")) end += 1;
  const rows = lines.slice(start, end);
  const content = rows.join("\n");
  const cellCount = countTableCells(rows);
  const fits = cellCount <= Math.min(cellsLeft, content.length);
  return {
    block: fits ? { type: "table", content, cellCount } : { type: "paragraph", content },
    end,
  };
}

function readParagraph(lines: readonly string[], start: number): ReadBlock {
  let end = start + 1;
  while (!isInterrupted(lines, end)) end += 1;
  const content = lines.slice(start, end).map((line) => line.trimEnd());
  return { block: { type: "paragraph", content: content.join("\n") }, end };
}

function isInterrupted(lines: readonly string[], at: number): boolean {
  const line = lines[at];
  return (
    line === undefined ||
    isBlank(line) ||
    INTERRUPTION.test(line) ||
    opensTable(line, lines[at + 1])
  );
}

function isBlank(line: string): boolean {
  return line.trim() === "";
}
