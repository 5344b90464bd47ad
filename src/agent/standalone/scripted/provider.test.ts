import { expect, onTestFinished, test, vi } from "vitest";
import { createMobileAuthContext } from "@/agent/standalone/models/auth";
import { InMemoryCredentialStore } from "@/agent/standalone/models/credential-store";
import { createModels } from "@/agent/standalone/models/registry";
import { eventsOf, HELLO } from "../../../../tests/support/agent/wire-apis";
import { createFauxCore } from "./core";
import { fauxProvider } from "./provider";
import { fauxAssistantMessage, fauxText, fauxThinking, fauxToolCall } from "./replies";

const CONTEXT = { messages: [HELLO] };
const ONE_TOKEN = { min: 1, max: 1 };

test("queued replies are played through the registry, until none is left", async () => {
  const faux = fauxProvider({ tokenSize: ONE_TOKEN });
  const credentials = new InMemoryCredentialStore();
  const models = createModels({ credentials, authContext: createMobileAuthContext() });
  models.setProvider(faux.provider);
  const content = [fauxThinking("想"), fauxText("雨夜里，灯未熄"), fauxToolCall("read", {})];
  faux.setResponses([fauxAssistantMessage(content), () => Promise.reject(new Error("Broken"))]);
  const next = () => eventsOf(models.streamSimple(faux.getModel(), CONTEXT));

  const events = await next();
  expect(events.map((event) => ("delta" in event ? event.delta : event.type)).join(" ")).toBe(
    "start thinking_start 想 thinking_end text_start 雨夜里， 灯未熄 text_end toolcall_start {} toolcall_end done",
  );
  expect(events.at(-1)).toMatchObject({ reason: "stop", message: { content, api: faux.api } });
  expect(await next()).toMatchObject([{ error: { errorMessage: "Broken" } }]);
  expect(await next()).toMatchObject([
    { error: { errorMessage: "No more faux responses queued" } },
  ]);
  expect(faux.state.callCount).toBe(3);
});

test("a paced reply that is aborted keeps what was played", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const core = createFauxCore({ tokenSize: ONE_TOKEN, tokensPerSecond: 1 });
  core.setResponses([fauxAssistantMessage("aaaabbbbcccc")]);
  const controller = new AbortController();
  const stream = core.stream(core.getModel(), CONTEXT, { signal: controller.signal });
  await vi.advanceTimersByTimeAsync(2500);
  controller.abort();
  await vi.runAllTimersAsync();
  expect(await stream.result()).toMatchObject({
    stopReason: "aborted",
    content: [{ text: "aaaabbbb" }],
  });
});

test("a deferred reply comes after its pending fetches, and not after a cancellation", async () => {
  const core = createFauxCore({ deferred: { pendingFetches: 2 } });
  const model = core.getModel();
  core.setResponses([fauxAssistantMessage("好")]);
  const { deferred } = await core.stream(model, CONTEXT, { deferred: true }).result();
  if (!deferred) expect.fail("The reply has no handle.");
  const fetch = (handle = deferred) => core.fetchDeferred(model, handle).result();

  for (const stopReason of ["deferred", "deferred", "stop"]) {
    expect(await fetch()).toMatchObject({ stopReason });
  }
  expect((await fetch({ ...deferred, api: "other" })).errorMessage).toMatch(/^Unknown faux/);
  await core.cancelDeferred(model, deferred);
  expect((await fetch()).errorMessage).toMatch(/was cancelled/);
});

test("a session's second request reads its first from the cache", async () => {
  const core = createFauxCore();
  core.appendResponses([fauxAssistantMessage("12345"), fauxAssistantMessage("1")]);
  const ask = (...messages: (typeof HELLO)[]) =>
    core.stream(core.getModel(), { messages }, { sessionId: "s" }).result();
  expect((await ask(HELLO)).usage).toMatchObject({ input: 2, output: 2, cacheWrite: 2 });
  expect((await ask(HELLO, HELLO)).usage).toMatchObject({ input: 2, cacheRead: 2, cacheWrite: 3 });
});
