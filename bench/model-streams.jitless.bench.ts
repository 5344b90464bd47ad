import type { HttpFetch } from "@/platform/platform";
import { fetchOf, sseText, streamFrom, WIRE_API_IDS } from "../tests/support/agent/wire-apis";
import { meanOfTen } from "./compare";
import { providerEvents, type ReplyKind } from "./provider-events";
import type { Bench } from "./run";

/** What one network packet holds. */
const CHUNK_BYTES = 1400;
const KINDS: readonly ReplyKind[] = ["text", "thinking", "tool call"];

/** A chapter streams in while the author watches: folding it must cost little beside reading it. */
const modelStreams: Bench = async (compare) => {
  for (const api of WIRE_API_IDS) {
    for (const kind of KINDS) {
      const answer = (length: number) =>
        fetchOf(sseText(providerEvents(api, kind, length)), { nextSize: () => CHUNK_BYTES });
      const fold = (fetch: HttpFetch) => async () => {
        for await (const event of streamFrom(api, fetch)) {
          if (event.type === "error") throw new Error(event.error.errorMessage);
        }
      };
      const long = answer(100_000);
      await compare({
        what: `${api}: ${kind} of 100,000`,
        ours: ["fold", fold(long)],
        beside: ["decode, JSON.parse", () => decodeAndParse(long)],
      });
      await compare({
        what: "… ten times the length",
        ours: ["100,000", fold(long)],
        beside: ["10,000", meanOfTen(fold(answer(10_000)))],
      });
    }
  }
};

/** The least that any client does: read the chunks, decode them, parse each event. */
async function decodeAndParse(fetch: HttpFetch): Promise<void> {
  const reader = (await fetch("")).body?.getReader();
  const decoder = new TextDecoder();
  const pieces: string[] = [];
  for (let chunk = await reader?.read(); chunk?.value; chunk = await reader?.read()) {
    pieces.push(decoder.decode(chunk.value, { stream: true }));
  }
  for (const event of pieces.join("").split("\n\n")) {
    if (event !== "") JSON.parse(event.slice("data: ".length));
  }
}

export default modelStreams;
