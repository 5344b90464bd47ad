/*
 * Checks the requests that the adapters build from a conversation, without any network.
 * `requestTo` runs an adapter with a fetch that records its arguments and answers with an empty
 * body, then returns the URL, the headers and the parsed JSON body. Most tests feed it
 * `conversationWith(replyOf(...))`, a history with thinking, an empty signed text, a tool call,
 * its result and an image, and compare the body with the shape that the API expects. The last test
 * checks bodies made from recorded replies against request schemas.
 */
import { readFileSync } from "node:fs";
import Ajv from "ajv";
import { expect, test } from "vitest";
import type {
  AssistantContent,
  AssistantMessage,
  Message,
} from "@/agent/transport/messages/message";
import { type Model, pendingReply } from "@/agent/transport/messages/model";
import type { HttpFetch } from "@/platform/platform";
import { recordedAnswers } from "../../../../tests/support/agent/provider-streams";
import {
  fetchOf,
  HELLO,
  modelOf,
  streamFrom,
  WIRE_API_IDS,
  WIRE_APIS,
  type WireApiId,
} from "../../../../tests/support/agent/wire-apis";
import { describeWithSamples, samplePath } from "../../../../tests/support/samples";

const IMAGE = { type: "image", data: "AA==", mimeType: "image/png" } as const;
/**
 * This has to stay in step with the type and data of `IMAGE`.
 */
const DATA_URL = "data:image/png;base64,AA==";
const SCHEMA = { type: "object", properties: { n: { type: "integer" } } };
const TOOL = { name: "read", description: "读" };

/** A prompt, a tool, the reply, a result for each of its calls, and a question with an image. */
function conversationWith(reply: AssistantMessage): Message[] {
  // Each result has an image besides its text, and the expected bodies below contain the text
  // alone. `isError` is true so that the APIs with a field for it can be seen to fill it.
  const results = reply.content
    .filter((block) => block.type === "toolCall")
    .map(
      ({ id, name }): Message => ({
        role: "toolResult",
        toolCallId: id,
        toolName: name,
        content: [{ type: "text", text: "没有" }, IMAGE],
        isError: true,
        timestamp: 1,
      }),
    );
  return [
    {
      role: "system",
      content: "规则",
      toolsAdded: [{ ...TOOL, parameters: SCHEMA }],
      timestamp: 0,
    },
    HELLO,
    reply,
    ...results,
    { role: "user", content: [{ type: "text", text: "看" }, IMAGE], timestamp: 1 },
  ];
}

/**
 * The empty text has a signature of its own. Google must get it back on an empty part, while the
 * other APIs must leave the block out.
 */
function replyOf(api: WireApiId, thinkingSignature: string): AssistantMessage {
  return {
    ...pendingReply(modelOf(api), 1),
    content: [
      { type: "thinking", thinking: "想", thinkingSignature },
      { type: "text", text: "", textSignature: "t" },
      { type: "toolCall", id: "a", name: "read", arguments: { n: 1 } },
    ],
  };
}

async function requestTo(api: WireApiId, messages: Message[], model: Partial<Model> = {}) {
  const sent: Parameters<HttpFetch>[] = [];
  const fetch: HttpFetch = (...request) => {
    sent.push(request);
    // An empty answer ends the stream at once. The reply that comes of it is ignored, since the
    // request has been recorded by then.
    return fetchOf("")("");
  };
  // A temperature of 0 is falsy, so the tests that look for it in the body also catch a check that
  // would drop it.
  const options = { apiKey: "key", temperature: 0, maxTokens: 99 };
  await WIRE_APIS[api](fetch).stream(modelOf(api, model), { messages }, options).result();
  const [url, request] = sent[0] ?? expect.fail("Nothing was sent.");
  return { url, headers: request?.headers, body: JSON.parse(String(request?.body)) };
}

// A base URL may have extra slashes, a query, a fragment or the full endpoint already. All of
// these must end in one clean endpoint, with no part of the path repeated.
test.each([
  ["openai-completions", "/v1//?a=1#b", "/v1/chat/completions"],
  ["openai-completions", "/v1/chat/completions/", "/v1/chat/completions"],
  ["openai-responses", "/v1/responses", "/v1/responses"],
  ["anthropic-messages", "/anthropic/", "/anthropic/v1/messages"],
  ["anthropic-messages", "/v2/messages/", "/v2/messages"],
  ["google-generative-ai", "/v1beta", "/v1beta/models/a%2Fb:streamGenerateContent?alt=sse"],
] as const)("%s at %s posts to %s", async (api, base, path) => {
  // Google's path shows what becomes of this id: the leading "models/" is not repeated, and the
  // remaining slash is escaped, so "models/a/b" turns into "models/a%2Fb". The IPv6 host with its
  // port must come through unchanged.
  const model = { id: "models/a/b", baseUrl: `http://[::1]:8080${base}` };
  expect((await requestTo(api, [HELLO], model)).url).toBe(`http://[::1]:8080${path}`);
});

test("Chat Completions gets reasoning details back only from the same model", async () => {
  const api = "openai-completions";
  const details = [{ type: "reasoning.encrypted", data: "x" }];
  // The signature is a JSON text whose `type` marks it as made by this API; `details` is what has
  // to come back in `reasoning_details`.
  const messages = conversationWith(
    replyOf(api, JSON.stringify({ type: "completions-reasoning", details })),
  );
  const tool_calls = [
    { id: "a", type: "function", function: { name: "read", arguments: '{"n":1}' } },
  ];
  const { headers, body } = await requestTo(api, messages);
  expect(headers).toMatchObject({ authorization: "Bearer key" });
  expect(body).toMatchObject({ temperature: 0, max_tokens: 99, tools: [{ function: TOOL }] });
  // The comparison covers the whole list, so it also shows that the empty text became `content:
  // null` and that the image of the tool result is not sent.
  expect(body.messages).toEqual([
    { role: "system", content: "规则" },
    { role: "user", content: "你好" },
    { role: "assistant", content: null, reasoning: "想", reasoning_details: details, tool_calls },
    { role: "tool", tool_call_id: "a", content: "没有" },
    {
      role: "user",
      content: [
        { type: "text", text: "看" },
        { type: "image_url", image_url: { url: DATA_URL } },
      ],
    },
  ]);
  // With another model id the details are gone, and the readable thinking goes out as
  // `reasoning_content` instead of `reasoning`.
  expect((await requestTo(api, messages, { id: "other" })).body.messages[2]).toEqual({
    role: "assistant",
    content: null,
    reasoning_content: "想",
    tool_calls,
  });
});

test("Responses gets its reasoning item back whole, and stores nothing", async () => {
  const api = "openai-responses";
  const item = { type: "reasoning", id: "r", summary: [], encrypted_content: "x" };
  const { body } = await requestTo(api, conversationWith(replyOf(api, JSON.stringify(item))));
  expect(body).toMatchObject({ store: false, instructions: "规则", max_output_tokens: 99 });
  // `slice(1)` skips the greeting. The item must equal the one in the signature, with its id and
  // encrypted content, and the empty text leaves no message between it and the call.
  expect(body.input.slice(1)).toEqual([
    item,
    { type: "function_call", call_id: "a", name: "read", arguments: '{"n":1}' },
    { type: "function_call_output", call_id: "a", output: "没有" },
    {
      role: "user",
      content: [
        { type: "input_text", text: "看" },
        { type: "input_image", image_url: DATA_URL, detail: "auto" },
      ],
    },
  ]);
});

test("Anthropic gets signed thinking, and results and question as one message", async () => {
  const api = "anthropic-messages";
  const reply = replyOf(api, "s");
  // A redacted block has no readable thinking; its signature is the data to be sent back.
  const redacted = {
    type: "thinking",
    thinking: "",
    redacted: true,
    thinkingSignature: "r",
  } as const;
  const messages = conversationWith({ ...reply, content: [redacted, ...reply.content] });
  // With this provider the key is expected in both headers, `x-api-key` and `authorization`.
  const { headers, body } = await requestTo(api, messages, { provider: "kimi-coding" });
  expect(headers).toMatchObject({ "x-api-key": "key", authorization: "Bearer key" });
  expect(body).toMatchObject({ system: "规则", max_tokens: 99, tools: [{ input_schema: SCHEMA }] });
  // The tool result and the question are two messages in our history but one user message here,
  // with the result first.
  expect(body.messages.slice(1)).toEqual([
    {
      role: "assistant",
      content: [
        { type: "redacted_thinking", data: "r" },
        { type: "thinking", thinking: "想", signature: "s" },
        { type: "tool_use", id: "a", name: "read", input: { n: 1 } },
      ],
    },
    {
      role: "user",
      content: [
        { type: "tool_result", tool_use_id: "a", content: "没有", is_error: true },
        { type: "text", text: "看" },
        { type: "image", source: { type: "base64", media_type: "image/png", data: "AA==" } },
      ],
    },
  ]);
});

test("Anthropic is sent no blank text block", async () => {
  const api = "anthropic-messages";
  // Two line ends are not an empty string, so a plain check for "" would let this block through.
  const blank = { type: "text", text: "\n\n" } as const;
  const reply = replyOf(api, "s");
  const { body } = await requestTo(api, [
    { role: "user", content: [blank, IMAGE], timestamp: 1 },
    { ...reply, content: [blank, ...reply.content] },
  ]);
  // Lengths are compared as well: of the user's two blocks the image is left, and of the reply's
  // four the thinking and the call.
  expect(body.messages).toMatchObject([
    { content: [{ type: "image" }] },
    { content: [{ type: "thinking" }, { type: "tool_use" }] },
  ]);
});

test.each(WIRE_API_IDS)("%s is sent nothing that providers refuse in a history", async (api) => {
  // This signature is valid JSON with the type that Responses replays, so the thought is not left
  // out there merely for being unreadable.
  const [thought, , call] = replyOf(api, '{"type":"reasoning"}').content;
  // Blocks picked by position may be undefined to the type checker; the filter removes that case.
  const reply = (...content: (AssistantContent | undefined)[]): Message => ({
    ...pendingReply(modelOf(api), 1),
    content: content.filter((block) => block !== undefined),
  });
  const blank = { type: "text", text: "" } as const;
  const text = { type: "text", text: "好" } as const;
  const tagged = { type: "thinking", thinking: "标签里的", fromText: true } as const;
  // Greetings on both sides keep the history valid when the replies between them vanish. Bodies
  // are compared as strings, so the order of keys counts too.
  const sentOf = async (...replies: Message[]) => {
    const { body } = await requestTo(api, [HELLO, ...replies, HELLO]);
    return JSON.stringify(body);
  };
  const nothing = await sentOf();
  // Replies that hold just thoughts or blanks must leave no trace, not even an empty message.
  expect(await sentOf(reply(thought), reply(blank), reply(thought, blank))).toBe(nothing);
  // Thinking that was cut out of the text is not sent back, nor is a thought that nothing follows.
  expect(await sentOf(reply(tagged, text, thought))).toBe(await sentOf(reply(text)));
  // A blank text between a thought and its call must make no difference to the request.
  expect(await sentOf(reply(thought, blank, call))).toBe(await sentOf(reply(thought, call)));
});

test("only a model that reasons is asked for its encrypted reasoning", async () => {
  const includeOf = async (reasoning: boolean) =>
    (await requestTo("openai-responses", [HELLO], { reasoning })).body.include;
  // `undefined` means that the field is absent from the JSON, not that it is an empty list.
  expect([await includeOf(true), await includeOf(false)]).toEqual([
    ["reasoning.encrypted_content"],
    undefined,
  ]);
});

test("Google gets each signature on its part, and the key in a header", async () => {
  const api = "google-generative-ai";
  const { headers, body } = await requestTo(api, conversationWith(replyOf(api, "s")));
  expect(headers).toMatchObject({ "x-goog-api-key": "key" });
  expect(body.generationConfig).toEqual({ temperature: 0, maxOutputTokens: 99 });
  // The signatures "s" and "t" stay on the parts they came with, and the call, which had none,
  // gets none. The failed result keeps its text under `output` and adds `error: true`.
  expect(body.contents.slice(1)).toEqual([
    {
      role: "model",
      parts: [
        { text: "想", thought: true, thoughtSignature: "s" },
        { text: "", thoughtSignature: "t" },
        { functionCall: { id: "a", name: "read", args: { n: 1 } } },
      ],
    },
    {
      role: "user",
      parts: [
        { functionResponse: { id: "a", name: "read", response: { output: "没有", error: true } } },
        { text: "看" },
        { inlineData: { mimeType: "image/png", data: "AA==" } },
      ],
    },
  ]);
});

test.each([
  ["openai-responses", "anthropic-messages"],
  ["anthropic-messages", "google-generative-ai"],
  ["google-generative-ai", "openai-responses"],
  ["openai-completions", "anthropic-messages"],
] as const)("%s is not sent a signature of %s", async (api, origin) => {
  // "foreign" is not JSON, so an adapter that tried to parse another API's signature would fail
  // here before sending anything.
  const { body } = await requestTo(api, conversationWith(replyOf(origin, "foreign")));
  expect(JSON.stringify(body)).not.toContain("foreign");
});

describeWithSamples("the vendors' request schemas", () => {
  test.each(["openai-completions", "openai-responses", "google-generative-ai"] as const)(
    "%s accepts every recorded reply of every API as history",
    async (api) => {
      const schema = JSON.parse(readFileSync(samplePath("request-schemas", `${api}.json`), "utf8"));
      // Ajv would otherwise refuse keywords and formats that it does not know, and vendors'
      // schemas may have such extras.
      const validate = new Ajv({ strict: false, validateFormats: false }).compile(schema);
      for (const answer of recordedAnswers()) {
        const reply = await streamFrom(answer.api, fetchOf(answer.bytes)).result();
        // A reply that ended in an error is not tried as history.
        if (reply.stopReason === "error") continue;
        validate((await requestTo(api, conversationWith(reply))).body);
        // `validate.errors` is replaced on each call, so it is read before the next recording. The
        // file name tells which recording failed.
        expect(validate.errors, answer.file).toBeNull();
      }
    },
  );
});
