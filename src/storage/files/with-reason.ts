/** A warning for the author, followed by the failure's own message. */
export function withReason(warning: string, failure: unknown): string {
  return failure instanceof Error ? `${warning}：${failure.message}` : `${warning}。`;
}
