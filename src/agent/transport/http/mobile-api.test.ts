import { getEventListeners } from "node:events";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { openAICompletionsMobileApi } from "@/agent/transport/apis/completions";
import type { Message } from "@/agent/transport/messages/message";
import { type Model, pendingReply } from "@/agent/transport/messages/model";
import type { StreamOptions } from "@/agent/transport/stream/model-api";
import type { HttpFetch, HttpResponse } from "@/platform/platform";
import {
  eventsOf,
  fetchOf,
  HELLO,
  modelOf,
  sseText,
  WIRE_API_IDS,
  WIRE_APIS,
} from "../../../../tests/support/agent/wire-apis";
import { startModelServer } from "../../../../tests/support/models/server";
import { failureTexts } from "./failure-texts";

const chunk = (content: string, finish_reason?: string) => ({
  choices: [{ delta: { content }, finish_reason }],
});
const WHOLE = sseText([chunk("雨😀", "stop")]);
const ENDED_EARLY = "network error: stream ended before a terminal response event (protocol)";

function ask(
  fetch: HttpFetch,
  options: StreamOptions = {},
  model: Partial<Model> = {},
  message: Message = HELLO,
) {
  return openAICompletionsMobileApi(fetch).stream(
    modelOf("openai-completions", model),
    { messages: [message] },
    { apiKey: "secret", ...options },
  );
}

describe("against a server", () => {
  async function serverAndAsk() {
    const server = await startModelServer({ apiKey: "secret" });
    onTestFinished(server.close);
    return [server, (options?: StreamOptions) => ask(fetch, options, server)] as const;
  }

  test("the hooks shape the request and see the response", async () => {
    const [server, askServer] = await serverAndAsk();
    const call = { name: "read", arguments: { chapter: "第一章 雨夜" } };
    const usage = { input: 7, output: 3, cacheRead: 2 };
    server.reply({ thinking: "先想一想", text: "好的", toolCalls: [call], usage, chunkSize: 1 });
    const { signal } = new AbortController();
    const seen: unknown[] = [];
    const stream = askServer({
      signal,
      headers: { Accept: null, "X-Session": "1" },
      onPayload: async (payload) => ({ ...payload, seed: 4 }),
      onResponse: (head) => seen.push(head),
    });
    await eventsOf(stream);
    expect(await stream.result()).toMatchObject({
      stopReason: "toolUse",
      content: [{ thinking: "先想一想" }, { text: "好的" }, call],
      usage: { ...usage, totalTokens: 12 },
      durationMs: expect.any(Number),
    });
    expect(seen).toMatchObject([{ status: 200, headers: { "content-type": "text/event-stream" } }]);
    expect(server.requests).toMatchObject([
      { headers: { accept: "*/*", "x-session": "1" }, body: { model: "test-model", seed: 4 } },
    ]);
    await expect.poll(() => getEventListeners(signal, "abort")).toEqual([]);
  });

  test.each([
    ["end", ENDED_EARLY],
    ["drop", "Model network error"],
  ] as const)("a reply that is cut (%s) fails and keeps its text", async (cut, errorMessage) => {
    const [server, askServer] = await serverAndAsk();
    const arrived = new EventTarget();
    const holdUntil = new Promise((resolve) => arrived.addEventListener("text", resolve));
    server.reply({ text: "雨夜", cut, holdUntil });
    const stream = askServer();
    for await (const { type } of stream)
      if (type === "text_delta") arrived.dispatchEvent(new Event("text"));
    expect(await stream.result()).toMatchObject({ errorMessage, content: [{ text: "雨夜" }] });
  });

  test("an abort in the middle of a reply ends it and closes the connection", async () => {
    const [server, askServer] = await serverAndAsk();
    server.reply({ text: "雨夜", cut: "hang", chunkSize: 1 });
    const controller = new AbortController();
    const stream = askServer({ signal: controller.signal });
    for await (const event of stream) {
      if (event.type !== "text_delta" || event.delta !== "夜") continue;
      expect(event.partial.content).toEqual([{ type: "text", text: "雨夜" }]);
      controller.abort();
    }
    const reply = await stream.result();
    expect(reply).toMatchObject({ stopReason: "aborted", errorMessage: "aborted" });
    expect(Object.getOwnPropertyDescriptor(reply.content[0], "text")?.value).toBe("雨夜");
    await server.requests[0]?.closed;
  });
});

describe("server-sent events", () => {
  const data = WHOLE.trimEnd();
  const first = sseText([chunk("")]).trimEnd();

  test.each([
    ["CRLF", `${first}\r\n\r\n${data}\r\n\r\n`],
    ["CR", `${first}\r\r${data}\r\r`],
    ["no blank line at the end", data],
    ["comments and other fields", `: alive\n\nevent: ping\n\nid: 1\n${data}\n\n`],
    ["data over two lines", `${data.replace("[", "\r\ndata:[")}\r\n\r\n`],
    ["anything after [DONE]", `${WHOLE}data: [DONE]\n\ndata: broken\n\n`],
  ])("are read with %s", async (_name, body) => {
    for (const size of [1, 2, Infinity]) {
      const reply = await ask(fetchOf(body, { nextSize: () => size })).result();
      expect(reply).toMatchObject({ stopReason: "stop", content: [{ text: "雨😀" }] });
    }
  });

  test.each([
    ["not JSON", "data: <html>\n\n", "Model protocol error"],
    ["not an object", "data: []\n\n", "Model protocol error"],
    ["too long", `: ${"x".repeat(4 * 2 ** 20)}\n\n${WHOLE}`, "Model protocol error"],
    ["a web page's line", "\n<!DOCTYPE html>\n<title>data: 1</title>", failureTexts.webPage],
    ["done before the reply is", `${first}\n\ndata: [DONE]\n\n${WHOLE}`, ENDED_EARLY],
  ])("fail when one is %s", async (_name, body, errorMessage) => {
    const stream = ask(fetchOf(body, { nextSize: () => 4096 }));
    expect(await stream.result()).toMatchObject({ stopReason: "error", errorMessage });
  });
});

test("a reply without a finish reason is whole when its count and [DONE] end it", async () => {
  const text = chunk("雨夜");
  const count = { choices: [], usage: { prompt_tokens: 5, completion_tokens: 2 } };
  const done = "data: [DONE]\n\n";
  const foldOf = async (records: readonly unknown[], end: string) => {
    const { stopReason, errorMessage } = await ask(fetchOf(sseText(records) + end)).result();
    return errorMessage ?? stopReason;
  };
  expect(await foldOf([text, count], done)).toBe("stop");
  expect(await foldOf([text, count], "")).toBe(ENDED_EARLY);
  expect(await foldOf([text], done)).toBe(ENDED_EARLY);
  expect(await foldOf([count, text], done)).toBe(ENDED_EARLY);
  expect(await foldOf([count], done)).toBe(ENDED_EARLY);
});

test.each([
  [429, { error: { code: 429, status: "RESOURCE_EXHAUSTED" } }, "RESOURCE_EXHAUSTED (HTTP 429)"],
  [401, { error: { code: "secret", message: "Wrong key: secret" } }, "stream failure (HTTP 401)"],
  [402, { error: { message: "Insufficient Balance" } }, "insufficient_quota (HTTP 402)"],
  [400, { error: { message: "Your credit balance is too low" } }, "insufficient_quota (HTTP 400)"],
  [400, { error: { code: "data_inspection_failed" } }, "content_filter (HTTP 400)"],
  [400, { error: { code: "tool_use_failed" } }, "malformed_function_call (HTTP 400)"],
  [400, { error: { details: [{ reason: "API_KEY_INVALID" }] } }, "API_KEY_INVALID (HTTP 400)"],
  [502, { pad: "x".repeat(16_384), code: "api_error" }, "stream failure (HTTP 502)"],
  [200, { type: "error", error: { type: "overloaded_error" } }, "overloaded_error"],
  [200, { type: "response.failed", response: { error: { code: "server_error" } } }, "server_error"],
  [200, { error: { code: 503 } }, "stream failure (HTTP 503)"],
  [200, { error: { code: "data_inspection_failed" } }, "content_filter"],
])("a provider's error %# is named by a known code", async (status, error, text) => {
  const body = status === 200 ? sseText([error]) : JSON.stringify(error);
  const reply = await ask(fetchOf(body, { status })).result();
  expect(reply.errorMessage).toBe(`Model provider error: ${text}`);
});

test("a failure tells how long the provider asks to be left alone", async () => {
  const answer =
    (wait: string): HttpFetch =>
    async () =>
      new Response("{}", { status: 429, headers: { "retry-after": wait } });
  const waits = ["3", "1.5", "Fri, 1 Jan 2027 00:00:00 GMT"].map(
    async (wait) => (await ask(answer(wait)).result()).retryAfterMs,
  );
  expect(await Promise.all(waits)).toEqual([3000, 1500, undefined]);
});

test.each(WIRE_API_IDS)(
  "half a character is sent neither as text nor in a call (%s)",
  async (api) => {
    const fetch = vi.fn(fetchOf(""));
    const text = "雨\ud83d夜😀";
    const call = { type: "toolCall", id: "a", name: "write", arguments: { text } } as const;
    const messages: Message[] = [
      { role: "user", content: text, timestamp: 1 },
      { ...pendingReply(modelOf(api), 1), content: [call] },
    ];
    await eventsOf(WIRE_APIS[api](fetch).stream(modelOf(api), { messages }, { apiKey: "key" }));
    const body = String(fetch.mock.calls[0]?.[1]?.body);
    expect(body.match(/雨[^}]*?夜😀/g)).toEqual(["雨\ufffd夜😀", "雨\ufffd夜😀"]);
  },
);

test("a request that can't be made sends nothing and has one event", async () => {
  const fetch = vi.fn(fetchOf(WHOLE));
  const image = { type: "image", data: "AA==", mimeType: "image/png" } as const;
  const toolsAdded = [{ name: "a", description: "", parameters: { type: "string" } }];
  const refused = "Model configuration error";
  const cases = [
    [ask(fetch, { apiKey: "" }), `${refused}: missing API key`],
    [ask(fetch, { signal: AbortSignal.abort() }), "aborted"],
    [ask(fetch, { onPayload: () => Promise.reject(new Error("secret")) }), refused],
    [ask(fetch, {}, { baseUrl: "https://me:secret@models.example" }), refused],
    [ask(fetch, {}, { baseUrl: "file:///models" }), refused],
    [
      ask(fetch, {}, { input: ["text"] }, { role: "user", content: [image], timestamp: 1 }),
      refused,
    ],
    [ask(fetch, {}, {}, { role: "system", content: "", toolsAdded, timestamp: 0 }), refused],
  ] as const;
  for (const [stream, errorMessage] of cases) {
    expect(await eventsOf(stream)).toMatchObject([{ type: "error", error: { errorMessage } }]);
  }
  expect(fetch).not.toHaveBeenCalled();
});

describe("deadlines", () => {
  /** A server that ignores the signal, and whose body the test writes. */
  function slowServer(answerAfterMs = 0) {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
    const writer = writable.getWriter();
    const response: HttpResponse = new Response(readable);
    return {
      fetch: () =>
        new Promise<HttpResponse>((answer) => setTimeout(answer, answerAfterMs, response)),
      hungUp: writer.closed.catch(() => true),
      async send(text: string, thenWaitMs: number) {
        writer.write(new TextEncoder().encode(text)).catch(() => {}); // the client may be gone
        await vi.advanceTimersByTimeAsync(thenWaitMs);
      },
    };
  }

  test("comments and blanks don't count as first content", async () => {
    const server = slowServer();
    const stream = ask(server.fetch);
    await server.send(": alive\n\n", 200_000);
    await server.send(sseText([chunk(" \n")]), 100_000);
    expect(await stream.result()).toMatchObject({
      stopReason: "error",
      errorMessage: "Model first-content timeout (300000 ms)",
    });
    expect(await server.hungUp).toBe(true);
  });

  test("after content, any bytes restart the idle window", async () => {
    const server = slowServer();
    const stream = ask(server.fetch);
    await server.send(sseText([chunk("雨")]), 299_000);
    await server.send(": alive\n\n", 299_000);
    await server.send(sseText([chunk("夜")]), 300_000);
    expect(await stream.result()).toMatchObject({
      errorMessage: "Model idle timeout (300000 ms)",
      content: [{ text: "雨夜" }],
    });
    expect(vi.getTimerCount()).toBe(0);
  });

  test("a response that comes after the overall deadline is closed", async () => {
    const server = slowServer(2000);
    const stream = ask(server.fetch, { timeoutMs: 1000 });
    await vi.advanceTimersByTimeAsync(2000);
    expect((await stream.result()).errorMessage).toBe("network timeout");
    expect(await server.hungUp).toBe(true);
  });

  test("a deadline holds although its timer stood still", async () => {
    const server = slowServer();
    const stream = ask(server.fetch, { timeoutMs: 1000 });
    await server.send(sseText([chunk("雨")]), 1);
    vi.setSystemTime(Date.now() + 1000);
    await server.send(WHOLE, 1);
    expect((await stream.result()).errorMessage).toBe("network timeout");
  });
});
