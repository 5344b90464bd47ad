/**
 * Narrows away null and undefined by throwing; 0, "" and false pass through.
 */
export function required<T>(value: T | null | undefined): T {
  if (value === null || value === undefined) throw new Error("The app does not have it.");
  return value;
}
