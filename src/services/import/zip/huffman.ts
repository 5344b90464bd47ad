/**
 * A canonical Huffman code (RFC 1951, 3.2.2). A match is `symbol << 4 | code length`, and 0 is no
 * match.
 */
export interface HuffmanTable {
  /** The matches of short codes, by the next bits of the input. Its length is a power of two. */
  readonly lookup: Uint16Array;
  /** How many codes there are of each length. */
  readonly counts: Uint16Array;
  /** In the order of their codes. */
  readonly symbols: Uint16Array;
}

export const MAX_CODE_LENGTH = 15;
/** Longer codes are rare, and a larger table would make every block dearer to begin. */
const LOOKUP_BITS = 10;

/** Takes each symbol's code length, 0 for none. Too many or too few codes are no error here. */
export function buildHuffman(lengths: Uint8Array): HuffmanTable {
  const counts = new Uint16Array(MAX_CODE_LENGTH + 1);
  let longest = 0;
  for (const length of lengths) {
    if (length > 0) counts[length] = (counts[length] ?? 0) + 1;
    if (length > longest) longest = length;
  }
  const symbols = sortedByCode(lengths, counts);

  const bits = Math.min(longest, LOOKUP_BITS);
  const size = 1 << bits;
  const lookup = new Uint16Array(size);
  for (let length = 1, code = 0, index = 0; length <= bits; length++, code <<= 1) {
    const step = 1 << length;
    for (let left = counts[length] ?? 0; left > 0 && code < step; left--, code++, index++) {
      const match = ((symbols[index] ?? 0) << 4) | length;
      for (let at = reversed(code, length); at < size; at += step) lookup[at] = match;
    }
  }
  return { lookup, counts, symbols };
}

/** Matches the next 15 bits of the input one by one, which finds codes of any length. */
export function matchBitByBit({ counts, symbols }: HuffmanTable, bits: number): number {
  for (let length = 1, code = 0, first = 0, index = 0; length <= MAX_CODE_LENGTH; length++) {
    code = (code << 1) | ((bits >> (length - 1)) & 1);
    const count = counts[length] ?? 0;
    if (code - first < count) return ((symbols[index + code - first] ?? 0) << 4) | length;
    index += count;
    first = (first + count) << 1;
  }
  return 0;
}

function sortedByCode(lengths: Uint8Array, counts: Uint16Array): Uint16Array {
  const next = new Uint16Array(MAX_CODE_LENGTH + 1);
  for (let length = 1; length < MAX_CODE_LENGTH; length++) {
    next[length + 1] = (next[length] ?? 0) + (counts[length] ?? 0);
  }
  const symbols = new Uint16Array(lengths.length);
  for (let symbol = 0; symbol < lengths.length; symbol++) {
    const length = lengths[symbol] ?? 0;
    if (length === 0) continue;
    const at = next[length] ?? 0;
    symbols[at] = symbol;
    next[length] = at + 1;
  }
  return symbols;
}

/** A code is sent from its highest bit, while the input is read from the lowest. */
function reversed(code: number, length: number): number {
  let result = 0;
  for (let bit = 0; bit < length; bit++) result = (result << 1) | ((code >> bit) & 1);
  return result;
}
