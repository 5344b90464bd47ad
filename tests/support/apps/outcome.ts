import type { Outcome } from "@/application/outcome";

/** The value of an action that must have been done. */
export function doneValue<T>(outcome: Outcome<T>): T {
  if (outcome.status !== "done") throw new Error(`Not done: ${JSON.stringify(outcome)}`);
  return outcome.value;
}
