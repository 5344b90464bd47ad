import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ChatMessage, chatMessageSchema } from "@/domain/conversation/chat-message";
import { latestHistoryOmission } from "@/domain/conversation/compaction/notices";
import {
  applyContextCompactionEvent,
  type ContextCompactionEvent,
} from "@/domain/conversation/compaction/records";
import { prepareRunContextHistory } from "@/domain/conversation/run-context";
import { parse } from "@/domain/core/schema";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { ModelUsageRecord } from "@/domain/models/usage-records";
import { memoryPlatform } from "@/platform/memory/platform";
import {
  chatTurn,
  chatTurns,
  imageAttachment,
  textFileAttachment,
} from "../../../tests/support/agent/chat-turns";
import { modelConfig } from "../../../tests/support/models/configs";
import {
  type ModelServer,
  type ScriptedReply,
  startModelServer,
} from "../../../tests/support/models/server";
import { type ContextPreparation, prepareContext } from "./prepare";
import { SUMMARY_IDLE_TIMEOUT_MS } from "./summary-watchdog";

// Summaries begin at 12,800 tokens, and 4,000 stay verbatim.
const SETTINGS = { enabled: true, showManualButton: false, budgetTokens: 16_000 };
const LONG_CHAT = chatTurns(8, 1900);

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(async () => {
  vi.useRealTimers();
  await server.close();
});

interface Setup extends Partial<ContextPreparation> {
  readonly settings?: typeof SETTINGS;
  readonly summaryModel?: CustomModelConfig;
}

function modelAt(id: string, changes: Partial<CustomModelConfig> = {}): CustomModelConfig {
  return modelConfig(id, { baseUrl: server.baseUrl, ...changes });
}

/** Prepares the next run of a conversation as the store and the session do. */
function start(messages: readonly ChatMessage[], setup: Setup = {}) {
  const { settings = SETTINGS, summaryModel, model = modelAt("writer") } = setup;
  const request = { model, prompt: "继续", attachments: [], messages, settings, ...settings };
  const usage: ModelUsageRecord[] = [];
  const steps = prepareContext(
    {
      history: prepareRunContextHistory(request).history,
      contextCompaction: {
        settings,
        sourceMessages: messages,
        ...(summaryModel && { summaryModel }),
      },
      model,
      runSettings: {},
      fixedTokens: 500,
      runId: `run_${messages.length / 2 + 1}`,
      task: "long",
      secrets: { getApiKey: async (id) => (id === "keyless" ? null : `key-of-${id}`) },
      signal: new AbortController().signal,
      platform: memoryPlatform({ fetch }),
      usage: { record: async (record) => void usage.push(record) },
      module: "writing",
      ...setup,
    },
    (event) => event,
  );
  return { steps, usage };
}

/** `saved` is the conversation after that run, as it comes back from its file. */
async function prepare(messages: readonly ChatMessage[], setup: Setup = {}) {
  const { steps, usage } = start(messages, setup);
  const events: ContextCompactionEvent[] = [];
  let step = await steps.next();
  for (; !step.done; step = await steps.next()) events.push(step.value);
  const [prompt, reply] = chatTurn(messages.length / 2 + 1);
  const recorded = events.reduce(
    (message, event) => applyContextCompactionEvent(message, event, "c", reply.createdAt),
    reply,
  );
  const saved = [
    ...messages,
    prompt,
    parse(chatMessageSchema, JSON.parse(JSON.stringify(recorded))),
  ];
  return { events, sent: step.value, saved, usage };
}

const requestText = (at: number) => String(server.requests[at]?.body?.messages[1]?.content);

test("a long conversation is summarised, and the next run starts from the checkpoint", async () => {
  server.reply({ text: " 主角不能死。\n", usage: { input: 900, output: 40, cacheRead: 100 } });
  const first = await prepare(LONG_CHAT);

  expect(first.events).toMatchObject([
    { phase: "started", tokensBefore: 15_796 },
    { phase: "completed", checkpoint: { summary: "主角不能死。", firstKeptRunId: "run_7" } },
  ]);
  expect(first.sent[0]?.content).toMatch(
    /^以下是较早对话的检查点.*<summary>\n主角不能死。\n<\/summary>$/s,
  );
  expect(first.sent.slice(1)).toEqual(LONG_CHAT.slice(12));
  expect(server.requests[0]?.body?.tools).toBeUndefined();
  expect(requestText(0)).toMatch(
    /^<conversation>\n\[用户 run_1:user\]\n问1\n\n\[助手 .*答6雨+\n<\/conv/s,
  );
  expect(requestText(0)).toMatch(/当前任务是长篇创作.*## 被否决的方案.*目标约为 2400 token/s);
  expect(first.usage).toMatchObject([
    { status: "completed", tokens: { input: 900, output: 40, cacheRead: 100, total: 1040 } },
  ]);

  for (const enabled of [true, false]) {
    const next = await prepare(first.saved, { settings: { ...SETTINGS, enabled } });
    expect(next.events).toEqual([]);
    expect(next.sent).toEqual([...first.sent, ...first.saved.slice(-2)]);
  }
  expect(server.requests).toHaveLength(1);
});

test("a later summary is merged into the checkpoint, also when no turn stays verbatim", async () => {
  server.reply("第一份", "第二份");
  const { saved } = await prepare(LONG_CHAT);
  const second = await prepare([...saved, ...chatTurn(10, { content: "雪".repeat(9000) })]);

  expect(requestText(1)).toMatch(
    /^<previous-summary>\n第一份\n.*<conversation>\n\[用户 run_7:user\]/s,
  );
  expect(second.sent).toHaveLength(1);
  const third = await prepare(second.saved);
  expect(third.sent.map(({ content }) => content)).toEqual([
    expect.stringContaining("第二份"),
    "问11",
    "答11",
  ]);
});

test("nothing happens until the consumer asks for the next event", async () => {
  const getApiKey = vi.fn(async () => "key");
  const { steps } = start(LONG_CHAT, { secrets: { getApiKey } });
  expect((await steps.next()).value).toMatchObject({ phase: "started" });
  await steps.return([]);
  expect(getApiKey).not.toHaveBeenCalled();
});

test.each<[string, ScriptedReply, string]>([
  ["a server error", { status: 503 }, "摘要请求失败或流式连接中断。模型服务暂时不可用"],
  ["an empty balance", { status: 402 }, "额度不足"],
  ["a dropped connection", { text: "半份", cut: "drop" }, "摘要请求失败或流式连接中断。"],
  ["a body that ends early", { text: "半份", cut: "end" }, "摘要请求失败或流式连接中断。"],
  ["the output limit", { text: "半份", finishReason: "length" }, "摘要输出不完整"],
  ["moderation", { text: "半份", finishReason: "content_filter" }, "摘要输出不完整"],
  [
    "a tool call",
    { text: "好", toolCalls: [{ name: "read", arguments: {} }], finishReason: "stop" },
    "摘要输出不完整",
  ],
  ["only thinking", { thinking: "想", text: " " }, "摘要模型没有返回正文。"],
  ["a mere answer", "好的，我明白了。\n请告诉我接下来您想要写什么内容？", "摘要模型没有返回正文。"],
  ["too long a text", { text: "a".repeat(40_001), chunkSize: 9000 }, "摘要超过检查点保存上限。"],
  ["a text that saves nothing", { text: "长".repeat(12_000), chunkSize: 9000 }, "摘要没有释放"],
])("after %s the context is kept, and no checkpoint is stored", async (_, reply, message) => {
  server.reply(reply);
  const { events, sent, saved } = await prepare(LONG_CHAT);
  expect(events).toMatchObject([
    { phase: "started" },
    { phase: "failed", errorMessage: expect.stringContaining(message) },
  ]);
  expect(sent).toEqual(LONG_CHAT);
  expect(server.requests).toHaveLength(1);
  expect(saved.at(-1)?.contextCompactions?.[0]?.checkpoint).toBeUndefined();
});

test("a silent server is given up, its request is closed, and the context is kept", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  server.reply(() => {
    vi.advanceTimersByTime(SUMMARY_IDLE_TIMEOUT_MS);
    return { silent: true };
  });
  const { events, sent } = await prepare(LONG_CHAT);
  expect(events[1]?.errorMessage).toContain("摘要请求等待首响应超过 180 秒。");
  expect(sent).toEqual(LONG_CHAT);
  await server.requests[0]?.closed;
});

test("a stop closes the request, reports the failure and then ends the preparation", async () => {
  const stop = new AbortController();
  server.reply(() => {
    stop.abort();
    return { text: "半份", cut: "hang" };
  });
  const { steps } = start(LONG_CHAT, { signal: stop.signal });
  await steps.next();
  expect((await steps.next()).value).toMatchObject({ phase: "failed" });
  await expect(steps.next()).rejects.toMatchObject({ kind: "cancelled" });
  await server.requests[0]?.closed;
});

test("after a failed summary the chat goes on without its oldest turns, and says so", async () => {
  server.reply({ status: 500 });
  const model = modelAt("writer", { contextWindow: 20_000 });
  const { events, sent, saved } = await prepare(LONG_CHAT, { model });
  expect(events.map(({ phase }) => phase)).toEqual(["started", "failed", "completed"]);
  expect(sent).toEqual(LONG_CHAT.slice(-6));
  expect(latestHistoryOmission(saved)).toBe("较早的 5 轮对话未进入本轮上下文");

  server.reply({ status: 500 });
  const tooMuch = prepare(LONG_CHAT, { model, fixedTokens: 20_000 });
  await expect(tooMuch).rejects.toThrow("当前上下文仍超过模型或附件容量");
});

test("a turn with an image is summarised like any other", async () => {
  const withImage = LONG_CHAT.with(0, {
    ...chatTurn(1)[0],
    attachments: [imageAttachment("map")],
  });
  server.reply("摘要");
  const { sent } = await prepare(withImage);
  expect(requestText(0)).toMatch(/问1\n\n.*图片："map.png"/s);
  expect(sent.slice(1)).toEqual(LONG_CHAT.slice(12));
});

test("a history that a summary can't shorten is left alone, however long the prompt", async () => {
  for (const messages of [[], chatTurns(1)]) {
    const { events, sent } = await prepare(messages, { fixedTokens: 13_000 });
    expect([events, sent]).toEqual([[], messages]);
  }
  expect(server.requests).toEqual([]);
});

test("text attachments over their limit are summarised even in a short context", async () => {
  const messages = [1, 2, 3].flatMap((n) =>
    chatTurn(n, {}, { attachments: [textFileAttachment(`notes${n}`, "a".repeat(70_000))] }),
  );
  server.reply("摘要");
  const { sent } = await prepare(messages, { settings: { ...SETTINGS, budgetTokens: 160_000 } });
  expect(requestText(0)).toContain('--- 文件："notes1.txt" ---');
  expect(sent.slice(1)).toEqual(messages.slice(4));
});

test.each([
  ["cheap", "cheap", undefined],
  ["keyless", "writer", true],
])("the summary model %s lets %s write, with that model's key", async (chosen, writer, flag) => {
  server.reply("摘要");
  const { events } = await prepare(LONG_CHAT, { summaryModel: modelAt(chosen) });
  expect(server.requests[0]).toMatchObject({
    body: { model: writer },
    headers: { authorization: `Bearer key-of-${writer}` },
  });
  expect([events[1]?.phase, events[1]?.summaryModelFallback]).toEqual(["completed", flag]);
});

test("a small summary model reads the transcript in segments, without losing a character", async () => {
  const messages = chatTurns(8).map((message) => ({ ...message, content: "😀雨a".repeat(420) }));
  for (let n = 1; n <= 32; n++) server.reply(`摘要${n}`);
  const summaryModel = modelAt("small", { contextWindow: 12_000, maxTokens: 1000 });
  const { events } = await prepare(messages, { summaryModel });

  const texts = server.requests.map((_, at) => requestText(at));
  const segments = texts.map((text) => /<conversation>\n(.*)\n<\/conversation>/s.exec(text)?.[1]);
  expect(texts.length).toBeGreaterThan(2);
  expect(texts[2]).toMatch(/^<previous-summary>\n摘要2\n/);
  expect(texts.every((text) => text.isWellFormed())).toBe(true);
  expect(segments.join("").split("😀雨a".repeat(420))).toHaveLength(12 + 1);
  expect(events[1]?.checkpoint?.summary).toBe(`摘要${texts.length}`);
});

test.each([
  [6600, "摘要模型窗口不足"],
  [7200, "较早对话需要过多摘要请求"],
])(
  "in place of a summary model with a window of %i tokens, the run's own is asked",
  async (contextWindow, message) => {
    server.reply("摘要");
    const summaryModel = modelAt("tiny", { contextWindow, maxTokens: 1200 });
    const { events } = await prepare(LONG_CHAT, { summaryModel });
    expect(events[1]?.errorMessage).toContain(message);
    expect(events[3]).toMatchObject({ phase: "completed", summaryModelFallback: true });
    expect(server.requests.map(({ body }) => body?.model)).toEqual(["writer"]);
  },
);
