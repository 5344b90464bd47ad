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

/** This many files are compared or checked in about as long as a slice lasts. */
const MANY = 5000;

/** To be awaited after each file in a loop: pauses now and then. */
export function pauseInLoop(position: number): Promise<void> | undefined {
  return position % MANY === MANY - 1 ? pause() : undefined;
}

/** To be awaited after a step that handles all these files: pauses for a long novel's. */
export function pauseAfterMany(files: object): Promise<void> | undefined {
  return Object.keys(files).length > MANY ? pause() : undefined;
}
