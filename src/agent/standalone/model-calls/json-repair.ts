import { parse as parsePartialJson } from "partial-json";

/** The value so far of a JSON text that is still arriving; an empty object if there is none. */
export function parseStreamingJson(text?: string): unknown {
  if (!text?.trim()) return {};
  const readers = [
    () => parseJsonWithRepair(text),
    () => parsePartialJson(text) ?? {},
    () => parsePartialJson(repairJson(text)) ?? {},
  ];
  for (const read of readers) {
    try {
      return read();
    } catch {
      // The next reader is more lenient.
    }
  }
  return {};
}

export function parseJsonWithRepair(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (failure) {
    const repaired = repairJson(text);
    if (repaired === text) throw failure;
    return JSON.parse(repaired);
  }
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is repaired
const SPECIAL = /\\["\\/bfnrtu]?|["\u0000-\u001f]/g;

/** Escapes the raw control characters and the stray backslashes inside strings. */
export function repairJson(text: string): string {
  let inString = false;
  return text.replace(SPECIAL, (found) => {
    // Outside a string a backslash escapes nothing, so a quote after it opens one.
    if (found === '"' || (!inString && found === '\\"')) {
      inString = !inString;
      return found;
    }
    const isValidEscape = found.length === 2;
    return inString && !isValidEscape ? JSON.stringify(found).slice(1, -1) : found;
  });
}
