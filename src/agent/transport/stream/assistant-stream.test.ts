import { expect, test } from "vitest";
import { createFauxCore } from "@/agent/standalone/scripted/core";
import { pendingReply } from "@/agent/transport/messages/model";
import { eventsOf } from "../../../../tests/support/agent/wire-apis";
import { createAssistantMessageEventStream } from "./assistant-stream";

const MODEL = createFauxCore().getModel();
const reply = (timestamp = Date.now()) => pendingReply(MODEL, timestamp);

test("early and late readers get every event up to the first terminal one", async () => {
  for (const readsEarly of [true, false]) {
    const stream = createAssistantMessageEventStream();
    const early = readsEarly ? eventsOf(stream) : undefined;
    const first = reply();
    stream.push({ type: "start", partial: first });
    stream.push({ type: "done", reason: "stop", message: first });
    stream.push({ type: "done", reason: "length", message: reply() });
    stream.end(reply());
    expect(await (early ?? eventsOf(stream))).toMatchObject([
      { type: "start" },
      { reason: "stop" },
    ]);
    expect(await stream.result()).toBe(first);
  }
});

test("ending with a result releases a waiting reader and drops what comes later", async () => {
  const stream = createAssistantMessageEventStream();
  const reading = eventsOf(stream);
  const result = reply();
  stream.end(result);
  stream.push({ type: "error", reason: "error", error: reply() });
  expect(await reading).toEqual([]);
  expect(await stream.result()).toBe(result);
});

test.each([
  ["a new reply gets its duration", () => reply(), expect.any(Number)],
  ["an older reply gets none", () => reply(1), undefined],
  ["a known duration stays", () => ({ ...reply(), durationMs: 777 }), 777],
])("%s", async (_name, make, durationMs) => {
  const stream = createAssistantMessageEventStream();
  stream.push({ type: "done", reason: "stop", message: make() });
  expect((await stream.result()).durationMs).toEqual(durationMs);
});
