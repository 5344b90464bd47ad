/** A run of a draw that has completed. */
export interface DrawCandidate {
  /** `index` + 1, as models and the author count. A failed run leaves a gap. */
  readonly number: number;
  readonly index: number;
  readonly childId: string;
  readonly summary: string;
  readonly variant?: string;
}

export function hasVariants(candidates: readonly DrawCandidate[]): boolean {
  return candidates.some(({ variant }) => variant !== undefined);
}

export function candidateNumbers(candidates: readonly DrawCandidate[]): string {
  return candidates.map(({ number }) => number).join("、");
}
