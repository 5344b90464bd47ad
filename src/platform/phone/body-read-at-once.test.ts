import { expect, test } from "vitest";
import { bodyReadAtOnce } from "@/platform/phone/body-read-at-once";

test("an answer that an abort cut short is never taken for a whole one", async () => {
  const aborting = new AbortController();
  let line: ReadableStreamDefaultController<Uint8Array> | undefined;
  const fromNetwork = new ReadableStream<Uint8Array>({
    start(controller) {
      line = controller;
    },
  });
  const reader = bodyReadAtOnce(fromNetwork, aborting.signal).getReader();
  line?.enqueue(Uint8Array.of(1));
  expect(await reader.read()).toEqual({ done: false, value: Uint8Array.of(1) });

  const next = reader.read();
  aborting.abort();
  line?.close(); // as the phone's client does
  await expect(next).rejects.toThrow(/aborted/);
});
