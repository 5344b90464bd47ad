// The phone's abort signals have neither `throwIfAborted` nor `reason`.

/** Works on every signal, so our own code needs no `ensureKilnCompatibleAbortSignal`. */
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
