/** A phone has no focus to keep. */
export function useKeptFocus(_pending: boolean): () => void {
  return () => {};
}
