/** A phone has no focus to keep. */
export function useKeptFocus(_away: boolean): () => void {
  return () => {};
}
