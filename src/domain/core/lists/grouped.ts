/** Groups entries by a key, keeping the list's order in each group. */
export function grouped<K, T>(
  entries: readonly T[],
  ownerOf: (entry: T) => K,
): ReadonlyMap<K, readonly T[]> {
  const groups = new Map<K, T[]>();
  for (const entry of entries) {
    const group = groups.get(ownerOf(entry));
    if (group) group.push(entry);
    else groups.set(ownerOf(entry), [entry]);
  }
  return groups;
}
