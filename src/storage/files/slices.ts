/** A frame or two: longer, and letters appear late; shorter, and the pauses take most of the time. */
const SLICE_MS = 30;

/**
 * Runs a long computation, and pauses at a `yield` whenever it has kept the screen from being drawn
 * for a while. Everything else may change meanwhile, so it must work on immutable records. No timer
 * fires in the background: never hold the lock of a work for it.
 */
export async function inSlices<Result>(steps: Generator<void, Result>): Promise<Result> {
  let begun = performance.now();
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    if (performance.now() - begun < SLICE_MS) continue;
    await pause();
    begun = performance.now();
  }
}

/** Returns to the event loop, which a resolved promise alone doesn't. */
export function pause(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 0));
}
