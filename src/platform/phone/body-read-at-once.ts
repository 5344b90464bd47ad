/**
 * Starts reading a response body at once.
 *
 * `expo/fetch` reports a lost connection or an abort only to a pending read. To a later reader, a
 * truncated body would look complete.
 */
export function bodyReadAtOnce(
  body: ReadableStream<Uint8Array>,
  signal?: AbortSignal,
): ReadableStream<Uint8Array> {
  const reader = body.getReader();
  return new ReadableStream({
    start(controller) {
      const fail = () => controller.error(new Error("The request was aborted."));
      signal?.addEventListener("abort", fail, { once: true });
    },
    async pull(controller) {
      const { done, value } = await reader.read();
      if (signal?.aborted) return; // the stream has failed by now
      if (done) controller.close();
      else controller.enqueue(value);
    },
    cancel: (reason) => reader.cancel(reason),
  });
}
