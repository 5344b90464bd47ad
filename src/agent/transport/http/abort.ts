import { failureTexts } from "./failure-texts";

/** Settles as the promise does, unless the signal aborts first. */
export function waitForMobileAbort<Value>(
  promise: Value | PromiseLike<Value>,
  signal: AbortSignal,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const stopListening = onAbort(signal, () => reject(new Error(failureTexts.aborted)));
    void Promise.resolve(promise).then(resolve, reject).then(stopListening);
  });
}

/** Calls at once when the signal is aborted already; the result removes the listener. */
export function onAbort(signal: AbortSignal | undefined, listener: () => void): () => void {
  if (signal?.aborted) listener();
  else signal?.addEventListener("abort", listener, { once: true });
  return () => signal?.removeEventListener("abort", listener);
}

/**
 * Aborts with `stop`. Whoever made it aborts it at the end too, which closes all that listens to its
 * signal, and the listener on `stop`.
 */
export function controllerFollowing(stop: AbortSignal): AbortController {
  const controller = new AbortController();
  onAbort(
    controller.signal,
    onAbort(stop, () => controller.abort()),
  );
  return controller;
}

/** Works on every signal. The phone's have neither a `throwIfAborted` nor a `reason`. */
export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (!signal?.aborted) return;
  throw (
    // biome-ignore lint/plugin: has a fallback for the phone
    signal.reason ?? Object.assign(new Error("The operation was aborted"), { name: "AbortError" })
  );
}

/** Gives this one signal a `throwIfAborted` if it lacks it. The default never aborts. */
export function ensureKilnCompatibleAbortSignal(
  signal = new AbortController().signal,
): AbortSignal {
  // biome-ignore lint/plugin: tests whether it is there
  if (typeof signal.throwIfAborted === "function") return signal;
  return Object.defineProperty(signal, "throwIfAborted", {
    configurable: true,
    value: () => throwIfAborted(signal),
  });
}
