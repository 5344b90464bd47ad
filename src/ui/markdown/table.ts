export type Alignment = "left" | "center" | "right";

export interface MarkdownTable {
  readonly headers: readonly string[];
  readonly alignments: readonly Alignment[];
  /** Each with as many cells as there are headers. */
  readonly rows: readonly (readonly string[])[];
}

/** In one message. Each cell is a view, and takes about a millisecond to render. */
export const MAX_TABLE_CELLS = 2000;

/** Null for what is no table. */
export function parseTable(content: string): MarkdownTable | null {
  const [header = "", delimiter = "", ...body] = content.split("\n");
  const opening = parseTableHeader(header, delimiter);
  if (!opening) return null;
  const rows = body.map((line) => {
    const cells = splitTableRow(line) ?? [];
    return opening.headers.map((_, column) => cells[column] ?? "");
  });
  return { ...opening, rows };
}

/** Of a header, its delimiter and the rows below them, which are filled up: 2 KB can make 60,000. */
export function countTableCells([header = "", , ...body]: readonly string[]): number {
  return (splitTableRow(header)?.length ?? 0) * (body.length + 1);
}

export function opensTable(header: string, delimiter: string | undefined): boolean {
  return delimiter !== undefined && parseTableHeader(header, delimiter) !== null;
}

function parseTableHeader(
  header: string,
  delimiter: string,
): Pick<MarkdownTable, "headers" | "alignments"> | null {
  // The cheap check first: most lines of prose are not table rows.
  if (!header.includes("|") || !/^[\s|:-]+$/.test(delimiter)) return null;
  const headers = splitTableRow(header);
  const rules = splitTableRow(delimiter);
  if (!headers || headers.length !== rules?.length) return null;
  if (!rules.every((rule) => /^:?-+:?$/.test(rule))) return null;
  return { headers, alignments: rules.map(alignmentOf) };
}

function alignmentOf(rule: string): Alignment {
  if (!rule.endsWith(":")) return "left";
  return rule.startsWith(":") ? "center" : "right";
}

/** The cells of a line with at least one "|"; "\|" is a bar within a cell. */
export function splitTableRow(line: string): readonly string[] | null {
  if (!line.includes("|")) return null;
  const row = line.trim();
  const cells: string[] = [];
  let cell = "";
  let from = 0;
  for (let at = 0; at < row.length; at += 1) {
    if (row[at] === "\\") {
      if (row[at + 1] === "|") {
        cell += row.slice(from, at);
        from = at + 1;
      }
      at += 1;
    } else if (row[at] === "|") {
      cells.push((cell + row.slice(from, at)).trim());
      cell = "";
      from = at + 1;
    }
  }
  if (cells.length === 0) return null;
  if (from < row.length) cells.push((cell + row.slice(from)).trim());
  if (row.startsWith("|")) cells.shift();
  return cells.length > 0 ? cells : null;
}
