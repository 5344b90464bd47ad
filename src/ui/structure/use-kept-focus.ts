/** Only a browser loses the focus when a button is disabled. */
export function useKeptFocus(_away: boolean): () => void {
  return () => {};
}
