import { onAbort } from "./abort";

type Body = ReadableStream<Uint8Array>;

/** Lends a reader, and cancels the body afterwards. An abort ends a pending read as "done". */
export async function withBodyReader<Result>(
  body: Body,
  signal: AbortSignal | undefined,
  task: (reader: ReadableStreamDefaultReader<Uint8Array>) => Promise<Result>,
): Promise<Result> {
  const reader = body.getReader();
  const stopListening = onAbort(signal, () => cancelBody(reader));
  try {
    return await task(reader);
  } finally {
    stopListening();
    cancelBody(reader);
    reader.releaseLock();
  }
}

/** Never awaited: one branch of a teed body is cancelled only when the other one ends. */
export function cancelBody(body: Pick<Body, "cancel"> | null | undefined): void {
  body?.cancel().catch(() => {}); // a body that has failed needs no cancelling
}
