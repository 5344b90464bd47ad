import { composeApp } from "@/application/compose";
import type { AppStore } from "@/application/store";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { composeWith, type EventBody, scriptedAgent } from "../tests/support/agent/scripted-agent";
import { utf8Files } from "../tests/support/disk/utf8-files";
import { modelConfig } from "../tests/support/models/configs";
import type { Bench } from "./run";
import { largeNovel } from "./saved-rename";

/** 50 ms of a fast model: 10 deltas of 4 characters. */
const DELTAS_PER_BATCH = 10;
const DELTA = "雨一直下";
const MEASURED_BATCHES = 50;
const BATCHES_PER_SAVE = 40;

/** A reply must stream as lightly at the end of a long chat as at the start of a new one. */
const runs: Bench = async (compare) => {
  await compare({
    what: "the store takes 50 batches of a reply",
    ours: ["last of 100,000, 2,000 messages", await lastBatches(2000, 100_000)],
    beside: ["first, empty chat", await lastBatches(0, 2000)],
    rounds: 15,
  });
  await compare({
    what: "the save that follows two seconds of a reply",
    ours: ["last of 100,000, 2,000 messages", lastSave(2000, 100_000)],
    beside: ["first, empty chat", lastSave(0, 1600)],
  });
  const { device, savedRename } = await largeNovel();
  await compare({
    what: "from a prompt to its first request, 3,000 chapters",
    ours: ["sendPrompt", await firstRequest(device)],
    beside: ["saved rename", savedRename],
  });
};

async function firstRequest(device: Platform) {
  let requestedAt = 0;
  const app = composeApp({
    ...device,
    async fetch() {
      requestedAt = performance.now();
      return { status: 401, statusText: "", headers: new Headers(), body: null };
    },
  });
  await withModel(app);
  return async () => {
    // The baseline has renamed a chapter past this store, which must not pay for reading that.
    await app.getState().loadWorkspaceLongStructure(`${app.getState().activeDocument?.projectId}`);
    const begun = performance.now();
    await app.getState().sendPrompt("写吧");
    if (requestedAt < begun) throw new Error(app.getState().lastError?.message);
    return requestedAt - begun;
  };
}

async function withModel(app: AppStore): Promise<void> {
  await app.getState().initialize();
  await app.getState().saveModel(modelConfig("model"), "key");
}

/** Streams a reply through the real store, and gives the time of its last batches. */
async function lastBatches(messageCount: number, replyLength: number) {
  let elapsed = 0;
  function* script(): Iterable<EventBody> {
    const measured = MEASURED_BATCHES * DELTAS_PER_BATCH * DELTA.length;
    yield* batch([DELTA.repeat((replyLength - measured) / DELTA.length)]);
    const begun = performance.now();
    for (let count = 0; count < MEASURED_BATCHES; count += 1) {
      yield* batch(Array(DELTAS_PER_BATCH).fill(DELTA));
    }
    elapsed = performance.now() - begun;
    yield { type: "run-end", status: "completed", message: "" };
  }
  const compose = composeWith(() => ({ agent: scriptedAgent(script) }));
  return async () => {
    const app = await withChat(compose(memoryPlatform()), messageCount);
    const outcome = await app.getState().sendPrompt("写吧");
    if (outcome.status !== "done") throw new Error(JSON.stringify(outcome));
    return elapsed;
  };
}

/** Gives the time of a reply's last periodic save. */
function lastSave(messageCount: number, replyLength: number) {
  let elapsed = 0;
  let app: AppStore;
  async function* script(): AsyncIterable<EventBody> {
    // No stretch of text repeats: the storage would write it only once.
    let count = 0;
    const delta = () => `${String.fromCharCode(0x4e00 + (count++ % 20_000))}雨一下`;
    const deltas = (length: number) => Array.from({ length }, delta);
    yield* batch(deltas(replyLength / DELTA.length - BATCHES_PER_SAVE * DELTAS_PER_BATCH));
    await app.getState().flushPending();
    for (let at = 0; at < BATCHES_PER_SAVE; at += 1) yield* batch(deltas(DELTAS_PER_BATCH));
    const begun = performance.now();
    await app.getState().flushPending();
    elapsed = performance.now() - begun;
    yield { type: "run-end", status: "completed", message: "" };
  }
  const compose = composeWith(() => ({ agent: scriptedAgent(script) }));
  return async () => {
    const device = memoryPlatform();
    app = await withChat(compose({ ...device, files: utf8Files(device.files) }), messageCount);
    await app.getState().sendPrompt("写吧");
    const { lastError } = app.getState();
    if (lastError) throw new Error(lastError.message);
    return elapsed;
  };
}

/** An event that changes nothing ends the batch, in place of its timer. */
function* batch(deltas: readonly string[]): Iterable<EventBody> {
  for (const delta of deltas) yield { type: "text-delta", delta };
  yield { type: "context-usage", contextTokens: 1 };
}

async function withChat(app: AppStore, messageCount: number): Promise<AppStore> {
  await withModel(app);
  await app.getState().createWorkspace({ workspaceType: "short", title: "雨夜" });
  const messages = Array.from(
    { length: messageCount },
    (_, at): ChatMessage => ({
      id: `message_${at}`,
      runId: `run_${at >> 1}`,
      role: at % 2 === 0 ? "user" : "assistant",
      content: DELTA.repeat(25),
      status: "complete",
      createdAt: "2026-01-01T00:00:00.000Z",
      proposalIds: [],
    }),
  );
  app.setState({ conversation: { ...app.getState().conversation, messages } });
  return app;
}

export default runs;
