import type { HttpResponse } from "@/platform/platform";

/**
 * The body as text, or null when it is longer than `maxBytes`: reading stops there, so no more is
 * ever held. Fails when the body breaks off or the signal fires.
 */
export async function readLimitedResponse(
  response: HttpResponse,
  maxBytes: number,
  signal: AbortSignal,
): Promise<string | null> {
  const declared = Number(response.headers.get("content-length"));
  if (Number.isFinite(declared) && declared > maxBytes) {
    discardBody(response.body);
    return null;
  }
  if (!response.body) return "";
  const reader = response.body.getReader();
  const cancel = () => discardBody(reader);
  signal.addEventListener("abort", cancel);
  try {
    return await readText(reader, maxBytes, signal);
  } finally {
    signal.removeEventListener("abort", cancel);
    cancel();
    reader.releaseLock();
  }
}

/** Frees the connection without waiting for it. */
export function discardBody(body: { cancel(): Promise<void> } | null): void {
  body?.cancel().catch(() => {}); // a body that has failed already needs no cancelling
}

async function readText(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  maxBytes: number,
  signal: AbortSignal,
): Promise<string | null> {
  const decoder = new TextDecoder();
  const parts: string[] = [];
  let bytes = 0;
  while (!signal.aborted) {
    const { done, value } = await reader.read();
    if (signal.aborted) break; // a cancelled body reads as a finished one
    if (done) return parts.join("") + decoder.decode();
    bytes += value.byteLength;
    if (bytes > maxBytes) return null;
    parts.push(decoder.decode(value, { stream: true }));
  }
  throw new Error("The response was aborted.");
}
