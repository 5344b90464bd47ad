/*
 * Wraps the feedback service so that a screen gets a value, an error or null instead of an
 * exception. Submitting and picking pass a lock for their kind first; then, like listing and image
 * loading, they run under a guard that ties the call to the session it began with. The store is
 * read for that session, and written only when the service answers 401.
 */
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import type {
  FeedbackImage,
  FeedbackImageTarget,
  FeedbackItem,
  FeedbackPage,
  FeedbackSubmitInput,
} from "@/domain/community/feedback";
import { type AppError, toAppError } from "@/domain/core/app-error";
import { SIGNED_OUT_STATE } from "./state";

/** Null when the answer is no longer wanted, or when the same operation is still running. */
export type FeedbackResult<T> = { readonly value: T } | { readonly error: AppError } | null;

/** Feedback is not kept in the store, and its failures are the screen's to show. */
export interface FeedbackActions {
  submit(input: FeedbackSubmitInput, signal: AbortSignal): Promise<FeedbackResult<FeedbackItem>>;
  list(page: number, signal: AbortSignal): Promise<FeedbackResult<FeedbackPage>>;
  image(target: FeedbackImageTarget, signal: AbortSignal): Promise<FeedbackResult<FeedbackImage>>;
  /** A JPEG in Base64; the value is null when the author cancels. */
  pick(signal: AbortSignal): Promise<FeedbackResult<string | null>>;
}

interface FeedbackOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "feedback" | "feedbackImages">;
}

export function createFeedbackActions({ store, service }: FeedbackOptions): FeedbackActions {
  const { feedback, feedbackImages } = service;
  const running = new Set<"submit" | "pick">();

  async function guard<T>(signal: AbortSignal, work: () => Promise<T>): Promise<FeedbackResult<T>> {
    const session = store.get().marketplaceSession;
    // Compares the session by identity, so even a new object for the same account makes a late
    // answer stale.
    const isCurrent = () => !signal.aborted && store.get().marketplaceSession === session;
    if (!isCurrent()) return null;
    if (!session?.authenticated) {
      return { error: { code: "configuration", message: "请先登录账号。" } };
    }
    try {
      const value = await work();
      return isCurrent() ? { value } : null;
    } catch (failure) {
      // Checked before the 401 is handled, so that a late refusal of an old session cannot sign
      // out the new one.
      if (!isCurrent()) return null;
      const error = toAppError(failure);
      if (error.status === 401) store.set(SIGNED_OUT_STATE);
      return { error };
    }
  }

  async function oneAtATime<T>(
    kind: "submit" | "pick",
    signal: AbortSignal,
    work: () => Promise<T>,
  ) {
    if (running.has(kind)) return null;
    running.add(kind);
    // Runs on every outcome, guard's early null included; otherwise the kind would stay locked.
    return guard(signal, work).finally(() => running.delete(kind));
  }

  return {
    submit: (input, signal) => oneAtATime("submit", signal, () => feedback.submit(input, signal)),
    list: (page, signal) => guard(signal, () => feedback.list(page, signal)),
    image: (target, signal) => guard(signal, () => feedback.image(target, signal)),
    // The picker gets no signal. After an abort its result is dropped, but another pick yields
    // null until it settles.
    pick: (signal) => oneAtATime("pick", signal, () => feedbackImages.pick()),
  };
}
