import type { HttpResponse } from "@/platform/platform";
import { withBodyReader } from "./body-reader";

const MOST_BYTES = 16_384;

/** The start of an error body as text, empty when it can't be read. The rest is cancelled. */
export async function readBodyStart(
  body: ReadableStream<Uint8Array> | null,
  signal?: AbortSignal,
): Promise<string> {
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
