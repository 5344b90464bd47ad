// All four APIs against a server that we did not write.
import { LLMock } from "@copilotkit/aimock";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { Message } from "@/agent/transport/messages/message";
import {
  modelOf,
  summaryOf,
  WIRE_API_IDS,
  WIRE_APIS,
} from "../../../../tests/support/agent/wire-apis";

/**
 * The "drop" answer below is cut after three chunks, so the text has to be long enough to still be
 * streaming then: 19 characters five times make 95.
 */
const TEXT = "雨夜里，灯未熄。他推开门，屋里没有人。".repeat(5);
const CALLS = [
  { name: "read", arguments: { chapter: "第一章" } },
  { name: "read", arguments: { chapter: "第二章" } },
];
/**
 * Port 0 lets the system pick a free port, so `mock.url` is read inside `ask`, after `beforeAll`
 * has started the server.
 */
const mock = new LLMock({ port: 0 });

beforeAll(async () => {
  // The follow-up request of the tool test still has the prompt "read", so it is told apart by its
  // last message, which is a tool result.
  mock.addFixture({
    match: { predicate: (request) => request.messages.at(-1)?.role === "tool" },
    response: { content: "读完了" },
  });
  mock.onMessage("write", { content: TEXT, reasoning: "先想一想" });
  mock.onMessage("read", {
    toolCalls: CALLS.map((call) => ({ ...call, arguments: JSON.stringify(call.arguments) })),
    // Otherwise it gives Google a finish reason that Google does not have.
    finishReason: "stop",
  });
  mock.onMessage("drop", { content: TEXT }, { truncateAfterChunks: 3, latency: 5 });
  await mock.start();
});
afterAll(() => mock.stop());

describe.each(WIRE_API_IDS)("%s", (api) => {
  function ask(prompt: string, ...later: Message[]) {
    const baseUrl = `${mock.url}/${api === "google-generative-ai" ? "v1beta" : "v1"}`;
    const toolsAdded = [{ name: "read", description: "读", parameters: { type: "object" } }];
    const messages: Message[] = [
      { role: "system", content: "规则", toolsAdded, timestamp: 0 },
      { role: "user", content: prompt, timestamp: 1 },
      ...later,
    ];
    const model = modelOf(api, { baseUrl });
    // This goes through the real `fetch`, and `result()` gives the reply once the stream has
    // ended.
    return WIRE_APIS[api](fetch).stream(model, { messages }, { apiKey: "key" }).result();
  }

  test("streams thinking and text", async () => {
    const reply = await ask("write");
    expect(reply.stopReason).toBe("stop");
    expect(summaryOf(reply)).toEqual({ text: TEXT, thinking: "先想一想", toolCalls: [] });
  });

  test("calls two tools and goes on with their results", async () => {
    const reply = await ask("read");
    expect(reply.stopReason).toBe("toolUse");
    expect(summaryOf(reply).toolCalls).toMatchObject(CALLS);
    // The server makes up the call ids, so each result takes its id from the reply instead of from
    // `CALLS`.
    const results = summaryOf(reply).toolCalls.map(
      ({ id, name }): Message => ({
        role: "toolResult",
        toolCallId: id,
        toolName: name,
        content: [{ type: "text", text: "正文" }],
        isError: false,
        timestamp: 1,
      }),
    );
    expect(summaryOf(await ask("read", reply, ...results)).text).toBe("读完了");
  });

  test.each([429, 529])("reports status %i", async (status) => {
    mock.nextRequestError(status);
    // A failed request does not reject: its error is read from the reply. `toMatch` with a string
    // looks for a plain substring, so the brackets are literal.
    expect((await ask("write")).errorMessage).toMatch(`(HTTP ${status})`);
  });

  test("reports a dropped connection as a network error", async () => {
    expect((await ask("drop")).errorMessage).toMatch("network error");
  });
});
