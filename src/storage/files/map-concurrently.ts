/** Enough to keep a device busy, and few enough for its memory. */
const AT_ONCE = 64;

/**
 * Does the same for many files, several at a time. Fails only when none is under way any more, so that
 * whoever tidies up then is not overtaken.
 */
export async function mapConcurrently<T, Result>(
  entries: readonly T[],
  deed: (entry: T) => Promise<Result>,
): Promise<readonly Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < entries.length; start += AT_ONCE) {
    const run = entries.slice(start, start + AT_ONCE).map(deed);
    await Promise.allSettled(run);
    results.push(...(await Promise.all(run)));
  }
  return results;
}
