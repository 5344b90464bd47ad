import type { IssuePath, ReportIssue } from "@/domain/core/schema";

export function areDistinct(values: readonly unknown[]): boolean {
  return values.length < 2 || new Set(values).size === values.length;
}

/** Adds a value to the set, and returns whether it was already there. */
export function seenBefore<T>(seen: Set<T>, value: T): boolean {
  return seen.size === seen.add(value).size;
}

/** Reports every duplicate, but not its first occurrence. */
export function validateUniqueValues(
  values: readonly string[],
  pathOf: (position: number) => IssuePath,
  label: string,
  addIssue: ReportIssue,
): void {
  if (areDistinct(values)) return;
  const seen = new Set<string>();
  values.forEach((value, position) => {
    if (seenBefore(seen, value)) addIssue(pathOf(position), `Duplicate ${label}: ${value}`);
  });
}
