/**
 * Deeply freezes a record in tests and development. Caches keyed by identity rely on records never
 * being mutated, and this makes a mutation throw. Release builds and benchmarks skip the cost.
 */
export function freezeInDevelopment(record: unknown): void {
  if (typeof __DEV__ !== "undefined" && __DEV__) deepFreeze(record);
}

/** Stops at frozen objects, so an edited record costs only its new parts. */
function deepFreeze(value: unknown): void {
  if (typeof value !== "object" || value === null) return;
  if (Object.isFrozen(value) || ArrayBuffer.isView(value)) return; // typed arrays cannot be frozen
  Object.freeze(value);
  for (const child of Object.values(value)) deepFreeze(child);
}
