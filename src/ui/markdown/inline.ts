/** A span of a block's text; its offset `at` serves as its key. */
export type InlinePart =
  | { readonly type: "text"; readonly at: number; readonly text: string }
  | { readonly type: "bold" | "code"; readonly at: number; readonly text: string }
  | { readonly type: "link"; readonly at: number; readonly text: string; readonly address: string };

/** Splits a block's text at bold, code and links, which neither nest nor cross a line end. */
export function parseInline(text: string): readonly InlinePart[] {
  const parts: InlinePart[] = [];
  const nextIndex = cachedIndexOf(text);
  const opening = /\*\*|`|\[/g;
  let plainFrom = 0;
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    const at = found.index;
    const span = spanAt(text, at, nextIndex);
    if (!span) {
      opening.lastIndex = at + 1;
      continue;
    }
    if (at > plainFrom)
      parts.push({ type: "text", at: plainFrom, text: text.slice(plainFrom, at) });
    parts.push(span.part);
    plainFrom = span.end;
    opening.lastIndex = span.end;
  }
  if (plainFrom < text.length) {
    parts.push({ type: "text", at: plainFrom, text: text.slice(plainFrom) });
  }
  return parts;
}

/** Whether an address may be handed to the browser. */
export function isSafeExternalUrl(address: string): boolean {
  try {
    return /^https?:$/.test(new URL(address).protocol);
  } catch {
    return false;
  }
}

interface Span {
  readonly part: InlinePart;
  readonly end: number;
}

function spanAt(text: string, at: number, next: NextIndex): Span | null {
  if (text[at] === "*") {
    const close = next("*", at + 2);
    const fits = close > at + 2 && text[close + 1] === "*" && close < next("\n", at);
    return fits
      ? { part: { type: "bold", at, text: text.slice(at + 2, close) }, end: close + 2 }
      : null;
  }
  if (text[at] === "`") {
    const close = next("`", at + 1);
    const fits = close > at + 1 && close < next("\n", at);
    return fits
      ? { part: { type: "code", at, text: text.slice(at + 1, close) }, end: close + 1 }
      : null;
  }
  const label = next("]", at + 1);
  if (label === at + 1 || text[label + 1] !== "(") return null;
  const close = next(")", label + 2);
  if (close === label + 2 || close >= next("\n", at)) return null;
  const part = {
    type: "link",
    at,
    text: text.slice(at + 1, label),
    address: text.slice(label + 2, close),
  } as const;
  return { part, end: close + 1 };
}

/** The next index of a character at or after `from`; infinity when there is none. */
type NextIndex = (character: "*" | "`" | "]" | ")" | "\n", from: number) => number;

// Caches the last result per character, or a line of many "[" without "]" would take quadratic
// time.
function cachedIndexOf(text: string): NextIndex {
  const cache = new Map<string, { from: number; index: number }>();
  return (character, from) => {
    const last = cache.get(character);
    if (last && last.from <= from && from <= last.index) return last.index;
    const found = text.indexOf(character, from);
    const index = found === -1 ? Number.POSITIVE_INFINITY : found;
    cache.set(character, { from, index });
    return index;
  };
}
