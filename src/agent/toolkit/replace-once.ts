import { type EarlierTexts, repeatsAddition } from "./repeated-changes";

/** Why nothing was replaced: the quotation is nowhere, in several places, or the run did it before. */
type Obstacle = "missing" | "ambiguous" | "repeated";

/** Replaces the one place where a text has the quotation. */
export function replaceOnce(
  text: string,
  quotation: string,
  replacement: string,
  earlier: EarlierTexts,
): { readonly text: string } | Obstacle {
  const original = text.includes(quotation) ? quotation : withLineEndsOf(text, quotation);
  const start = text.indexOf(original);
  const end = start + original.length;
  if (start < 0) return "missing";
  if (text.includes(original, end)) return "ambiguous";
  const added = withLineEndsOf(text, replacement);
  if (repeatsAddition(text, { start, end }, added, earlier)) return "repeated";
  // Not `replace`, which would expand "$&" in the new text.
  return { text: [text.slice(0, start), added, text.slice(end)].join("") };
}

/** A text from another program can have CR LF; models write LF. */
export function withLineEndsOf(text: string, part: string): string {
  return text.includes("\r\n") ? part.replace(/\r?\n/g, "\r\n") : part;
}
