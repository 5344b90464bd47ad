import { expect, test } from "vitest";
import { fetchOf, HELLO, modelOf, sseText } from "../../../../tests/support/agent/wire-apis";
import { InMemoryCredentialStore } from "./credential-store";
import { createMobileModels } from "./mobile-models";

const OK = fetchOf(sseText([{ choices: [{ delta: { content: "好" }, finish_reason: "stop" }] }]));
const context = { messages: [HELLO] };

test("without a key the stored credential is used, and an unknown provider is an error", async () => {
  const credentials = new InMemoryCredentialStore();
  const { streamSimple } = createMobileModels({ fetch: OK, credentials, providerId: "test" });
  const errorOf = async (provider: string) => {
    const reply = await streamSimple(modelOf("openai-completions", { provider }), context).result();
    return reply.errorMessage;
  };
  expect(await errorOf("test")).toBe("Model configuration error: missing API key");
  await credentials.modify("test", () => ({ type: "api_key", key: "stored" }));
  expect(await errorOf("test")).toBeUndefined();
  expect(await errorOf("other")).toBe("Unknown provider: other");
});
