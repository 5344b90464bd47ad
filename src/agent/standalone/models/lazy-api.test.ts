import { expect, test } from "vitest";
import { createFauxCore } from "@/agent/standalone/scripted/core";
import { fauxAssistantMessage } from "@/agent/standalone/scripted/replies";
import { eventsOf } from "../../../../tests/support/agent/wire-apis";
import { lazyApi } from "./lazy-api";

const MODEL = createFauxCore().getModel();

test("a lazy API forwards the loaded one, and reports inside the stream what it can't", async () => {
  const core = createFauxCore();
  core.setResponses([fauxAssistantMessage("好")]);
  const load = async () => ({ stream: core.stream, streamSimple: core.stream });
  const api = lazyApi(load, { fetchDeferred: true, cancelDeferred: true });
  const handle = { provider: "faux", modelId: "faux-1", api: "faux", id: "1" };
  const failing = lazyApi(() => Promise.reject("offline"));

  expect(await api.stream(MODEL, { messages: [] }).result()).toMatchObject({
    content: [{ text: "好" }],
  });
  expect(await api.fetchDeferred?.(MODEL, handle).result()).toMatchObject({
    errorMessage: "API does not support deferred responses",
  });
  await expect(api.cancelDeferred?.(MODEL, handle)).rejects.toThrow("API cannot cancel");
  expect(failing.fetchDeferred).toBeUndefined();
  expect(await eventsOf(failing.streamSimple(MODEL, { messages: [] }))).toMatchObject([
    { type: "error", error: { stopReason: "error", errorMessage: "offline" } },
  ]);
});
