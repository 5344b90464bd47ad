/**
 * A body whose reading begins here, not with its first reader.
 *
 * The phone's client tells of a broken line or an abort only to somebody who is reading: to a later
 * reader, half an answer looks like a whole one.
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
