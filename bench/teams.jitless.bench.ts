import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { memoryPlatform } from "@/platform/memory/platform";
import { composeWith, type EventBody, scriptedAgent } from "../tests/support/agent/scripted-agent";
import { utf8Files } from "../tests/support/disk/utf8-files";
import { modelConfig } from "../tests/support/models/configs";
import type { Bench } from "./run";

const CHILDREN = 10;
const TASKS = 60;
/** A child thinks, reads and writes: 2,000 characters in deltas of 4, five of them in 50 ms. */
const BATCHES_PER_TEXT = 50;
const DELTAS_PER_BATCH = 5;

/** The last tasks of a large plan must stream as lightly as its first. */
const teams: Bench = async (compare) => {
  const [first, last] = [tenChildren(CHILDREN), tenChildren(TASKS)];
  await compare({
    what: "the store takes ten children that stream side by side",
    ours: ["tasks 51 to 60", async () => (await last()).streaming],
    beside: ["tasks 1 to 10", async () => (await first()).streaming],
  });
  await compare({
    what: "the save that follows ten children",
    ours: ["tasks 51 to 60", async () => (await last()).saving],
    beside: ["tasks 1 to 10", async () => (await first()).saving],
  });
};

/** Streams a plan through the real store, ten tasks at a time, and gives the times of the last ten. */
function tenChildren(taskCount: number) {
  return async () => {
    const times = { streaming: 0, saving: 0 };
    async function* script(): AsyncIterable<EventBody> {
      for (let from = 0; from < taskCount; from += CHILDREN) {
        const begun = performance.now();
        yield* childEvents(from);
        const streamed = performance.now();
        await app.getState().flushPending();
        times.streaming = streamed - begun;
        times.saving = performance.now() - streamed;
      }
      yield { type: "run-end", status: "completed", message: "" };
    }
    const device = memoryPlatform();
    const compose = composeWith(() => ({ agent: scriptedAgent(script) }));
    const app = compose({ ...device, files: utf8Files(device.files) });
    await app.getState().initialize();
    await app.getState().saveModel(modelConfig("model"), "key");
    await app.getState().createWorkspace({ workspaceType: "short", title: "雨夜" });
    await app.getState().sendPrompt("写吧");
    const { lastError, conversation } = app.getState();
    const kept = conversation.messages.at(-1)?.agentEvents?.length ?? 0;
    if (lastError || kept < taskCount * 6)
      throw new Error(lastError?.message ?? "Events are lost.");
    return times;
  };
}

function* childEvents(from: number): Iterable<EventBody> {
  // No stretch of text repeats: the storage would write it only once.
  let count = from * 1000;
  const delta = () => `${String.fromCharCode(0x4e00 + (count++ % 20_011))}雨一下`;
  function* each(activity: () => SubagentActivity): Iterable<EventBody> {
    for (let index = from; index < from + CHILDREN; index += 1) {
      const child = { childId: `subrun_${index}`, memberId: "writer", name: "写手" };
      const batchTask = { index, key: `t${index + 1}`, dependsOn: [] };
      yield {
        type: "subagent",
        parentToolCallId: "call",
        ...child,
        batchTask,
        activity: activity(),
      };
    }
  }
  function* text(type: "thinking-delta" | "text-delta"): Iterable<EventBody> {
    for (let batch = 0; batch < BATCHES_PER_TEXT; batch += 1) {
      for (let at = 0; at < DELTAS_PER_BATCH; at += 1)
        yield* each(() => ({ type, delta: delta() }));
      // An event that changes nothing ends the batch, in place of its timer.
      yield { type: "context-usage", contextTokens: 1 };
    }
  }
  const call = { toolCallId: "call_0", toolName: "read" };
  yield* each(() => ({ type: "started", task: "写下一节" }));
  yield* text("thinking-delta");
  yield* each(() => ({ type: "tool-start", ...call, inputSummary: "{}" }));
  yield* each(() => ({ type: "tool-end", ...call, status: "succeeded", resultSummary: "已读取" }));
  yield* text("text-delta");
  yield* each(() => ({ type: "completed", status: "completed", summary: "写好了" }));
}

export default teams;
