import { pause } from "./slices";

/** Enough to keep a device busy, and few enough for its memory. */
const AT_ONCE = 64;

/**
 * Runs a task for many files, several at a time. It fails only after all running tasks have ended,
 * so that the caller's cleanup doesn't race with them.
 */
export async function mapConcurrently<T, Result>(
  entries: readonly T[],
  task: (entry: T) => Promise<Result>,
): Promise<readonly Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < entries.length; start += AT_ONCE) {
    const run = entries.slice(start, start + AT_ONCE).map(task);
    await Promise.allSettled(run);
    results.push(...(await Promise.all(run)));
  }
  return results;
}

const BETWEEN_PAUSES = 8 * AT_ONCE;

/**
 * The same for all files of a long novel. A phone answers many file calls synchronously, so without
 * a pause the screen would not be drawn for seconds.
 */
export async function mapWithPauses<T, Result>(
  entries: readonly T[],
  task: (entry: T) => Promise<Result>,
): Promise<readonly Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < entries.length; start += BETWEEN_PAUSES) {
    if (start > 0) await pause();
    results.push(...(await mapConcurrently(entries.slice(start, start + BETWEEN_PAUSES), task)));
  }
  return results;
}
