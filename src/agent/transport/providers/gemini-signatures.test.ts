import { expect, test } from "vitest";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { runtimeOver } from "../../../../tests/support/agent/model-runtime";
import { fetchOf, HELLO, sseText } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";

const GEMINI = modelConfig("m", { provider: "custom", modelId: "gemini-3-pro" });

const signed = (thought_signature: string) => ({
  extra_content: { google: { thought_signature } },
});
const call = (id: string) => ({ id, function: { name: "read", arguments: "{}" } });

function replyOf(...fragments: object[]): Promise<AssistantMessage> {
  const chunks = fragments.map((fragment) => ({
    choices: [{ delta: { tool_calls: [fragment] } }],
  }));
  const body = sseText([...chunks, { choices: [{ finish_reason: "tool_calls" }] }]);
  return runtimeOver(fetchOf(body, { nextSize: () => 7 }), GEMINI).ask({ messages: [HELLO] });
}

/** The signature of each call in the request that follows these replies. */
async function replayed(...replies: AssistantMessage[]) {
  const { ask, requests } = runtimeOver(fetchOf(""), GEMINI);
  await ask({ messages: [HELLO, ...replies] });
  const messages = requests[0]?.body.messages as {
    tool_calls?: Partial<ReturnType<typeof signed>>[];
  }[];
  return messages
    .flatMap(({ tool_calls = [] }) => tool_calls)
    .map(({ extra_content }) => extra_content?.google.thought_signature);
}

test.each([
  ["with its call", [{ ...call("a"), ...signed("S") }], ["S"]],
  [
    "after its call",
    [
      { index: 1, ...call("a") },
      { index: 1, ...signed("S") },
    ],
    ["S"],
  ],
  ["without index and id", [call("a"), signed("S")], [undefined]],
  [
    "on the first of two calls with one index",
    [
      { index: 0, ...call("a"), ...signed("S") },
      { index: 0, ...call("b") },
    ],
    ["S", undefined],
  ],
])("a signature that arrives %s", async (_, fragments, sent) => {
  expect(await replayed(await replyOf(...fragments))).toEqual(sent);
});

test("replies that reuse an id keep their own signatures; foreign and failed ones get none", async () => {
  const reply = (signature: string) => replyOf({ ...call("a"), ...signed(signature) });
  const native = { type: "toolCall", id: "a", name: "read", arguments: {} } as const;
  expect(
    await replayed(
      await reply("first"),
      { ...(await reply("foreign")), model: "gemini-3-flash" },
      { ...(await reply("failed")), stopReason: "aborted" },
      { ...(await reply("")), content: [{ ...native, thoughtSignature: "plain text" }] },
      await reply("last"),
    ),
  ).toEqual(["first", undefined, undefined, undefined, "last"]);
});
