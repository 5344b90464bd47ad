import { expect, test } from "vitest";
import { toAgentMessages } from "@/agent/toolkit/attachment-messages";
import type { CustomModelConfig } from "@/domain/models/settings";
import { runtimeOver } from "../../../../tests/support/agent/model-runtime";
import { fetchOf, HELLO, sseText } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";
import { createDiagnosticFetch } from "./model-runtime";

const OK = fetchOf(sseText([{ choices: [{ delta: { content: "好" }, finish_reason: "stop" }] }]));
const context = { messages: [HELLO] };

test("a request carries the key, the request id, the prompt and the stored history", async () => {
  const config = modelConfig("shown", { requestModelId: "sent" });
  const createdAt = "2026-03-10T12:00:00.000Z";
  const messages = toAgentMessages(
    [
      { role: "user", content: "问", status: "complete", createdAt },
      { role: "assistant", content: "半", status: "cancelled", createdAt },
      { role: "assistant", content: "答", status: "complete", createdAt: "damaged" },
    ],
    config,
  );
  expect(messages).toMatchObject([{ timestamp: Date.parse(createdAt) }, { model: "shown" }]);
  expect(messages[1]?.timestamp).not.toBeNaN();

  const { ask, requests } = runtimeOver(OK, config, "secret");
  expect(await ask({ systemPrompt: "写作", messages })).toMatchObject({ stopReason: "stop" });
  expect(requests[0]?.headers.get("authorization")).toBe("Bearer secret");
  expect(requests[0]?.body).toMatchObject({
    model: "sent",
    messages: [{ content: "写作" }, { content: "问" }, { content: "答" }],
  });
});

test.each([
  ["deepseek-v4-pro", "error"],
  ["unknown", "stop"],
])("an image for the model %s ends in %s", async (modelId, stopReason) => {
  const content = [{ type: "image", data: "AA==", mimeType: "image/png" }] as const;
  const { ask } = runtimeOver(OK, modelConfig("m", { modelId }));
  expect(await ask({ messages: [{ role: "user", content, timestamp: 1 }] })).toMatchObject({
    stopReason,
  });
});

const SITE = { managed: { source: "site", enabled: true, available: true } } as const;

test.each<[Partial<CustomModelConfig>, string[]]>([
  [SITE, ["x-quillmere-session-id"]],
  [{ managed: { ...SITE.managed, source: "free" } }, []],
  [{ provider: " OpenCode-Zen " }, ["x-opencode-session"]],
  [{ baseUrl: "https://opencode.ai/zen/v1" }, ["x-opencode-session"]],
  [{ baseUrl: "https://opencode.ai/zenith" }, []],
  [{ baseUrl: "https://opencode.ai.example/zen" }, []],
])("%j gets the session headers %j", async (changes, names) => {
  const { ask, requests } = runtimeOver(OK, modelConfig("m", changes));
  for (const sessionId of [" book:1 ", undefined, " "]) {
    await ask(context, { sessionId, headers: { "x-own": "kept" } });
  }
  const [given, madeUp, again] = requests.map(({ headers }) =>
    [...headers].filter(([name]) => name.includes("session")),
  );
  expect(given).toEqual(names.map((name) => [name, "book:1"]));
  expect(madeUp).toEqual(names.map((name) => [name, expect.stringMatching(/^[\w-]{36}$/)]));
  expect(again).toEqual(madeUp);
  expect(requests[0]?.headers.get("x-own")).toBe("kept");
});

test("a failed fetch names the kind of address, and whether it was aborted", async () => {
  const fetch = createDiagnosticFetch(() => Promise.reject(new Error("down")), {
    baseUrl: "http://nas",
  });
  await expect(fetch("")).rejects.toThrow("quillmere fetch cleartext");
  await expect(fetch("", { signal: AbortSignal.abort() })).rejects.toThrow(
    "quillmere abort cleartext",
  );
});
