const MIN_LENGTH = 2 ** 17;
const MAX_LENGTH = 2 ** 19;
/** About one place in 32,000 has none of these bits. */
const CUT_BITS = 0xfffe0000;

/**
 * Content-defined chunking: a rolling hash chooses the cuts, so an edit changes only the pieces
 * near it, however much it inserts or deletes.
 */
export function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < text.length; ) {
    const end = nextCut(text, start);
    pieces.push(text.slice(start, end));
    start = end;
  }
  return pieces;
}

function nextCut(text: string, start: number): number {
  const latest = Math.min(start + MAX_LENGTH, text.length);
  let hash = 0; // of the last 32 letters: each step shifts the oldest one out
  for (let at = start + MIN_LENGTH; at < latest; at += 1) {
    hash = ((hash << 1) + Math.imul(text.charCodeAt(at), 0x9e3779b1)) | 0;
    if ((hash & CUT_BITS) === 0) return at;
  }
  return latest;
}
