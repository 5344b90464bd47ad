import { createKilnMobileAgentSession } from "@/agent/writing/session/session";
import { memoryPlatform } from "@/platform/memory/platform";
import type { HttpFetch } from "@/platform/platform";
import { fetchOf, sseText, streamFrom } from "../tests/support/agent/wire-apis";
import { runContext, UNUSED_SESSION_PORTS } from "../tests/support/agent/writing-session";
import { meanOfTen } from "./compare";
import { providerEvents } from "./provider-events";
import type { Bench } from "./run";

const API = "openai-completions";

/** The loop and the session handle every delta of a reply: that must grow only with its length. */
const agentSession: Bench = async (compare) => {
  const long = answer(100_000);
  await compare({
    what: "a run's reply, ten times the length",
    ours: ["100,000", run(long)],
    beside: ["10,000", meanOfTen(run(answer(10_000)))],
  });
  await compare({
    what: "… beside the transport alone",
    ours: ["session", run(long)],
    beside: ["transport", () => streamFrom(API, long).result()],
  });
};

function answer(length: number): HttpFetch {
  return fetchOf(sseText(providerEvents(API, "text", length)), { nextSize: () => 1400 });
}

function run(fetch: HttpFetch) {
  const platform = memoryPlatform({ fetch });
  const session = createKilnMobileAgentSession(
    { getApiKey: async () => "key" },
    { ...UNUSED_SESSION_PORTS, platform },
  );
  return async () => {
    const { signal } = new AbortController();
    for await (const event of session.run(runContext("https://model.example/v1"), signal)) {
      if (event.type === "run-end" && event.error) throw new Error(event.message);
    }
  };
}

export default agentSession;
