/**
 * The one text that a value has on every device, so that texts and their hashes can be compared:
 * members sorted by code units, those without a value left out, no white space.
 */
export function stableSyncJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item) => stableSyncJson(item)).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, member]) => `${JSON.stringify(name)}:${stableSyncJson(member)}`);
  return `{${members.join(",")}}`;
}
