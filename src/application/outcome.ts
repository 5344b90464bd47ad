import type { AppError } from "@/domain/core/app-error";

/** How an action ended. "busy" means that it did not begin, and changed nothing. */
export type Outcome<T = void> =
  | { readonly status: "done"; readonly value: T }
  | { readonly status: "busy" }
  | { readonly status: "failed"; readonly error: AppError };

export const DONE: Outcome = { status: "done", value: undefined };
export const BUSY: Outcome<never> = { status: "busy" };

export function failed(error: AppError): Outcome<never> {
  return { status: "failed", error };
}

/** What to show for an action that was not done; a refusal has no text of its own. */
export function failureMessage(outcome: Outcome<unknown>, fallback: string): string {
  return outcome.status === "failed" ? outcome.error.message : fallback;
}
