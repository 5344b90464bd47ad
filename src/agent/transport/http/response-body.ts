import type { HttpResponse } from "@/platform/platform";
import { onAbort } from "./abort";

type Body = ReadableStream<Uint8Array>;

/** Of a refusal; what it says is at its beginning. */
const MOST_BYTES = 16_384;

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

/** The start of an error body as text, empty when it can't be read. The rest is cancelled. */
export async function readBodyStart(body: Body | null, signal?: AbortSignal): Promise<string> {
  if (!body) return "";
  try {
    return await withBodyReader(body, signal, async (reader) => {
      const bytes = new Uint8Array(MOST_BYTES);
      let held = 0;
      while (held < MOST_BYTES) {
        const { done, value } = await reader.read();
        if (done) break;
        const fitting = value.subarray(0, MOST_BYTES - held);
        bytes.set(fitting, held);
        held += fitting.length;
      }
      return new TextDecoder().decode(bytes.slice(0, held));
    });
  } catch {
    return ""; // the status alone still tells what went wrong
  }
}

/** Reads the start of a refusal's body, and gives the response back with its body unread. */
export async function peekRefusal(
  response: HttpResponse,
  signal?: AbortSignal,
): Promise<{ readonly text: string; readonly response: HttpResponse }> {
  const { status, statusText, headers } = response;
  if ((status >= 200 && status <= 299) || !response.body) return { text: "", response };
  const [peeked, body] = response.body.tee();
  const text = await readBodyStart(peeked, signal);
  return { text, response: { status, statusText, headers, body } };
}
