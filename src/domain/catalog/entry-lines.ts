// The lines of a library entry's Markdown, as materials and skills both read their "---" header.

export const HEADER_FIELDS = ["name", "description"] as const;
export type HeaderField = (typeof HEADER_FIELDS)[number];

/** A text's first block between two "---" lines, which may be a header or just content. */
export type FramedBlock =
  | { readonly state: "absent" | "unclosed" }
  | {
      readonly state: "closed";
      readonly lines: readonly string[];
      /** The offset after the closing line and its line break. */
      readonly end: number;
    };

export type HeaderUpdate =
  | { readonly updated: true; readonly content: string }
  | { readonly updated: false; readonly message: string };

const FIELD_LINES = { name: /^name\s*:/, description: /^description\s*:/ } as const;

/** Other editors put a byte-order mark before the first line. */
export function framedBlock(text: string): FramedBlock {
  if (!/^\uFEFF?---(\r?\n|$)/.test(text)) return { state: "absent" };
  const closing = /\r?\n---(\r?\n|$)/.exec(text);
  if (!closing) return { state: "unclosed" };
  const lines = splitLines(text.slice(0, closing.index)).slice(1);
  return { state: "closed", lines, end: closing.index + closing[0].length };
}

export function splitLines(text: string): readonly string[] {
  return text.split(/\r?\n/);
}

/** Every line that sets a field, in order. */
export function fieldLines(lines: readonly string[], field: HeaderField) {
  return lines.flatMap((line, at) => {
    if (!FIELD_LINES[field].test(line)) return [];
    const value = line.slice(line.indexOf(":") + 1).trim();
    return [{ value, isContinued: /^\s+\S/.test(lines[at + 1] ?? "") }];
  });
}

export function isFieldLine(line: string): boolean {
  return HEADER_FIELDS.some((field) => FIELD_LINES[field].test(line));
}

export function isKeyLine(line: string): boolean {
  return /^[A-Za-z_][\w-]*\s*:/.test(line);
}

export function isBlankOrComment(line: string): boolean {
  return /^\s*(#|$)/.test(line);
}

/** The value of a text that is one JSON string literal. */
export function jsonStringIn(text: string): string | undefined {
  if (!text.startsWith('"')) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // not a literal: each caller has its own fallback
  }
}
