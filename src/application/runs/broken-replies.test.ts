import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { INITIAL_BUSY_FLAGS } from "@/application/busy-flags";
import { type AgentApp, startAgentApp, toolCall } from "../../../tests/support/apps/agent";
import type { ScriptedReply } from "../../../tests/support/models/server";

const LONGEST_RETRY_WAIT_MS = 36_000;
const SILENCE_MS = 300_000;

// Time passes as usual, and the tests skip the long waits.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const eventsOf = ({ reply }: AgentApp, type: string) =>
  reply.agentEvents?.filter((event) => event.type === type) ?? [];
const shownText = ({ reply }: AgentApp) =>
  reply.processingSteps?.map((step) => (step.type === "response" ? step.content : "")).join("");

/** Calls back at every notice of a retry, once its wait has begun. */
function onRetry(app: AgentApp, callback: () => void): void {
  app.store.subscribe(({ liveAgentEvents: events }, before) => {
    const isNew = events !== before.liveAgentEvents && events.at(-1)?.type === "retry-scheduled";
    if (isNew) setImmediate(callback);
  });
}

function skipRetryWaits(app: AgentApp): void {
  onRetry(app, () => vi.advanceTimersByTime(LONGEST_RETRY_WAIT_MS));
}

/** One end, nothing left open, all of it on disk, and a next prompt whose model knows the text. */
async function expectCleanEnd(app: AgentApp, status: string, text: string): Promise<void> {
  expect([app.reply.status, shownText(app) ?? ""]).toEqual([status, text]);
  expect(eventsOf(app, "run-end")).toHaveLength(1);
  expect(eventsOf(app, "tool-end")).toHaveLength(eventsOf(app, "tool-start").length);
  expect(app.proposals).toEqual([]);
  expect(app.state).toMatchObject({ ...INITIAL_BUSY_FLAGS, phase: "ready" });
  await Promise.all(app.server.requests.map(({ closed }) => closed));
  expect((await app.restart()).reply).toEqual(app.reply);

  app.server.reply("好。");
  await app.state.sendPrompt("继续");
  expect(JSON.stringify(app.server.requests.at(-1)?.body)).toContain(text);
  expect(app.reply).toMatchObject({ status: "complete", content: "好。" });
}

const halfCall = { toolCalls: [{ name: "create", arguments: '{"kind":"draft_section","meta":{' }] };
const dropped = { text: "雨一直", cut: "drop" } as const;
const tooLong = { ...halfCall, finishReason: "length" };

test.each<[string, ScriptedReply[], string, string]>([
  ["a dropped connection", [dropped, "雨一直下。"], "complete", "雨一直下。"],
  [
    "a drop between thoughts and text",
    [
      { ...dropped, thinking: "想" },
      { thinking: "再想", text: "雨一直下。" },
    ],
    "complete",
    "雨一直下。",
  ],
  ["a body that ends in an event", [{ text: "雨", cut: "mid-event" }, "雨。"], "complete", "雨。"],
  ["a drop in a tool call", [{ ...dropped, ...halfCall }, "雨。"], "complete", "雨。"],
  ["a drop at every attempt", Array(6).fill({ text: "雨", cut: "end" }), "error", "雨"],
  ["a tool call over the output limit", [tooLong, "雨。"], "complete", "雨。"],
  ["three of those", [tooLong, tooLong, tooLong], "error", ""],
  [
    "a text over the output limit, continued after a thought",
    [
      { text: "雨一直", finishReason: "length" },
      { thinking: "想", text: "下。" },
    ],
    "complete",
    "雨一直下。",
  ],
  [
    "three texts over the output limit",
    ["雨一直", "下到", "天亮"].map((part) => ({ text: part, finishReason: "length" })),
    "error",
    "雨一直下到天亮",
  ],
  ["a tool call that can't be read", [halfCall, "雨。"], "complete", "雨。"],
  ["an empty reply", ["", "雨。"], "complete", "雨。"],
  ["two empty replies", ["", ""], "complete", ""],
  ["a refused key", [{ status: 401 }], "error", ""],
  [
    "a refusal of all tools",
    [{ status: 400, body: { error: { message: "x does not support tools", type: "api_error" } } }],
    "error",
    "",
  ],
])("after %s the run ends once, with its text once", async (_, replies, status, text) => {
  const app = await startAgentApp();
  skipRetryWaits(app);
  app.server.reply(...replies);
  await app.state.sendPrompt("写吧");
  expect(app.server.requests).toHaveLength(replies.length);
  expect(app.reply.content).toBe(text);
  await expectCleanEnd(app, status, text);
});

test("a call of a tool that doesn't exist is shown as failed, and the next prompt hears of it", async () => {
  const app = await startAgentApp();
  app.server.reply(toolCall("write_chapter", { content: "雨" }), "已经写入第一章。", "好。");
  await app.state.sendPrompt("写吧");
  expect(eventsOf(app, "tool-end")).toMatchObject([
    { toolName: "write_chapter", status: "failed" },
  ]);
  await app.state.sendPrompt("继续");
  expect(JSON.stringify(app.server.requests.at(-1)?.body)).toContain("全部没有成功");
});

test.each([
  ["short", { include_all_sections: "" }],
  ["long", { chapter_id: "" }],
] as const)(
  "a model that fills in every field can read a %s work, and empties no text",
  async (work, blank) => {
    const app = await startAgentApp({ work });
    app.state.updateDocument("雨一直下。");
    const { target } = await app.chapter(0);
    const filled = { content: "", replacements: [], summary: "", allow_overwrite_existing: true };
    app.server.reply(
      toolCall("read", { ...target, ...blank }),
      toolCall("edit", { ...target, ...filled }),
      "好。",
    );
    await app.state.sendPrompt("润色");
    expect(app.toolResults()[0]).toContain("雨一直下。");
    expect([app.reply.status, app.proposals]).toEqual(["complete", []]);
  },
);

const SILENCES = [
  ["from the start", { silent: true }, ""],
  ["in the middle of its reply", { text: "雨一直", cut: "hang" }, "雨一直"],
] as const;

async function silentServer(silence: ScriptedReply, arrived: string) {
  const app = await startAgentApp();
  app.server.reply(silence);
  const run = app.state.sendPrompt("写吧");
  while (app.server.requests.length === 0 || app.reply.content !== arrived) {
    await new Promise((next) => setImmediate(next));
  }
  return { app, run };
}

test.each(SILENCES)("a server that is silent %s is asked again", async (_, silence, arrived) => {
  const { app, run } = await silentServer(silence, arrived);
  skipRetryWaits(app);
  app.server.reply("雨一直下。");
  vi.advanceTimersByTime(SILENCE_MS);
  await run;
  expect(eventsOf(app, "retry-scheduled")).toMatchObject([
    { summary: "模型超过 5 分钟没有返回新内容，将进行第 1/5 次重试。" },
  ]);
  await expectCleanEnd(app, "complete", "雨一直下。");
});

test.each(SILENCES)("a stop hangs up on a server that is silent %s", async (_, silence, text) => {
  const { app, run } = await silentServer(silence, text);
  app.state.stopRun();
  await run;
  await expectCleanEnd(app, "cancelled", text);
});

test("a stop ends the wait before a retry", async () => {
  const app = await startAgentApp();
  onRetry(app, app.state.stopRun);
  app.server.reply(dropped);
  await app.state.sendPrompt("写吧");
  expect(app.server.requests).toHaveLength(1);
  await expectCleanEnd(app, "cancelled", "");
});
