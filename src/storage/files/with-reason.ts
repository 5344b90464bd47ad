/** A warning for the author, with what the failure says of itself. */
export function withReason(warning: string, failure: unknown): string {
  return failure instanceof Error ? `${warning}：${failure.message}` : `${warning}。`;
}
