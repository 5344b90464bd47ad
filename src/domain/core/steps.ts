/**
 * Runs a computation that is written in steps without any pause. `inSlices` runs one so that the
 * screen can be drawn in between.
 */
export function atOnce<Result>(steps: Generator<void, Result>): Result {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}
