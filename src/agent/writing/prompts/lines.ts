/** A line that may be missing, so that a condition can stand in a list of lines. */
export type OptionalLine = string | false | undefined;

/** Joins the parts that have text: one that is missing or empty leaves no gap. */
export function joinPresent(parts: readonly OptionalLine[], separator = "\n"): string {
  return parts.filter(Boolean).join(separator);
}
