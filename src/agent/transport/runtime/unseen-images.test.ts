import { expect, test } from "vitest";
import type { Message } from "@/agent/transport/messages/message";
import type { HttpFetch } from "@/platform/platform";
import { webRandom } from "@/platform/web-random";
import { runtimeOver } from "../../../../tests/support/agent/model-runtime";
import { fetchOf, sseText, WIRE_API_IDS } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";
import { createMobileModelRuntime } from "./model-runtime";

const PICTURE = "iVBORw0KGgo=";

function userMessage(text: string, hasPicture = false): Message {
  const image = { type: "image", data: PICTURE, mimeType: "image/png" } as const;
  return {
    role: "user",
    content: [{ type: "text", text }, ...(hasPicture ? [image] : [])],
    timestamp: 1,
  };
}

const REFUSAL = JSON.stringify({ error: { message: "unknown variant `image_url`" } });
/** Takes texts only. */
const server: HttpFetch = (url, request) => {
  const isRefused = String(request?.body).includes(PICTURE);
  return fetchOf(isRefused ? REFUSAL : "", { status: isRefused ? 400 : 200 })(url, request);
};

test.each(WIRE_API_IDS)(
  "a chat with a picture goes on with a model that sees none (%s)",
  async (api) => {
    const { ask, requests } = runtimeOver(server, modelConfig("m", { api }));
    const earlier = userMessage("照这张图写", true);
    for (const _ of [1, 2]) {
      const { errorMessage } = await ask({ messages: [earlier, userMessage("继续")] });
      expect(errorMessage).not.toContain("images_unsupported");
    }
    const sent = requests.map(({ body }) => JSON.stringify(body));
    expect(sent.map((body) => body.includes(PICTURE))).toEqual([true, false, false]);
    expect(sent[2]).toMatch(/照这张图写.*当前模型看不到.*继续/);

    const refused = await ask({ messages: [earlier, userMessage("看图", true)] });
    expect(refused.errorMessage).toContain("images_unsupported");
  },
);

test("a refusal inside a stream that has begun gives one reply", async () => {
  const refused = sseText([JSON.parse(REFUSAL)]);
  const reply = sseText([{ choices: [{ delta: { content: "好" }, finish_reason: "stop" }] }]);
  const fetch: HttpFetch = (url, request) =>
    fetchOf(String(request?.body).includes(PICTURE) ? refused : reply)(url, request);
  const { stream, model } = createMobileModelRuntime(
    { fetch, random: webRandom },
    modelConfig("m"),
    "key",
  );
  const messages = [userMessage("照这张图写", true), userMessage("继续")];
  const types: string[] = [];
  for await (const { type } of stream(model, { messages })) types.push(type);
  expect(types).toEqual(["start", "text_start", "text_delta", "text_end", "done"]);
});

test("a model that is known to see none is never sent an earlier picture", async () => {
  const config = modelConfig("m", { provider: "deepseek", modelId: "deepseek-v4-pro" });
  const { ask, requests } = runtimeOver(server, config);
  await ask({ messages: [userMessage("照这张图写", true), userMessage("继续")] });
  expect(requests).toHaveLength(1);
});
