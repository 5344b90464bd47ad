/** Matches a text that has one of these patterns, in capitals or not. */
export function anyOf(...patterns: readonly string[]): RegExp {
  return new RegExp(patterns.join("|"), "i");
}
