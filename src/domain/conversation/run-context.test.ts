import { expect, test } from "vitest";
import {
  chatTurn,
  chatTurns,
  imageAttachment,
  textFileAttachment,
} from "../../../tests/support/agent/chat-turns";
import { modelConfig } from "../../../tests/support/models/configs";
import type { ChatMessage } from "./chat-message";
import { coveredMessagesFingerprint } from "./compaction/checkpoints";
import { DEFAULT_CONTEXT_COMPACTION_SETTINGS } from "./compaction/context-compaction";
import {
  createDocumentSnapshot,
  prepareRunContextHistory,
  type RunHistoryRequest,
  resolveContextCompactionRun,
} from "./run-context";

// Turns are dropped down to 8,000 tokens.
const ON = { enabled: true, showManualButton: false, budgetTokens: 16_000 };
const OFF = { ...ON, enabled: false };

function prepare(messages: readonly ChatMessage[], changes: Partial<RunHistoryRequest>) {
  const request = {
    model: modelConfig("m"),
    prompt: "继续",
    attachments: [],
    budgetTokens: 16_000,
  };
  const prepared = prepareRunContextHistory({ ...request, messages, ...changes });
  return { ...prepared, runs: [...new Set(prepared.history.map(({ runId }) => runId))] };
}

test("turns are dropped only with compaction off, the oldest first", () => {
  const messages = chatTurns(5, 3000);
  expect(prepare(messages, { settings: ON })).toMatchObject({ history: messages });
  const { runs, omission } = prepare(messages, { settings: OFF });
  expect(runs).toEqual(["run_4", "run_5"]);
  expect(omission).toEqual({ omittedTurns: 3, tokensBefore: 15_060, tokensAfter: 6024 });
});

test("with compaction off, turns are dropped until their text attachments fit too", () => {
  const model = modelConfig("m", { contextWindow: 1_000_000 });
  const settings = { ...OFF, budgetTokens: 1_000_000 };
  const messages = [1, 2, 3].flatMap((n) =>
    chatTurn(n, {}, { attachments: [textFileAttachment(`notes${n}`, "a".repeat(90_000))] }),
  );
  expect(prepare(messages, { model, settings }).runs).toEqual(["run_2", "run_3"]);
});

test("a checkpoint takes its room from the turns, and is not part of the history", () => {
  const createdAt = "2026-01-02T00:00:00.000Z";
  const checkpoint = {
    summary: "要".repeat(8000),
    firstKeptRunId: "run_2",
    coveredFingerprint: coveredMessagesFingerprint(chatTurns(1)),
    tokensBefore: 1,
    createdAt,
  };
  const record = { id: "c", status: "completed", reason: "threshold", level: "summary" } as const;
  const contextCompactions = [{ ...record, createdAt, checkpoint }];
  const messages = [...chatTurns(2), ...chatTurn(3, { contextCompactions })];
  expect(prepare(messages, { settings: ON }).runs).toEqual(["run_2", "run_3"]);
  expect(prepare(messages, { settings: OFF })).toMatchObject({
    history: [],
    omission: { omittedTurns: 2 },
  });
});

test("the new prompt's images push out the oldest one, whose message says so", () => {
  const messages = [1, 2, 3, 4, 5, 6, 7].flatMap((n) =>
    chatTurn(n, {}, { attachments: [imageAttachment(`old${n}`)] }),
  );
  const attachments = [imageAttachment("a"), imageAttachment("b")];
  const [oldest, ...others] = prepare(messages, { settings: ON, attachments }).history;
  expect(oldest?.attachments).toEqual([]);
  expect(oldest?.content).toBe("问1\n\n[原消息包含图片，未进入本轮上下文；需要时请重新添加。]");
  expect(others).toEqual(messages.slice(1));
});

test("a model that sees no images gets the earlier prompts without theirs", () => {
  const model = modelConfig("m", { provider: "deepseek", modelId: "deepseek-v4-pro" });
  const messages = chatTurn(1, {}, { attachments: [imageAttachment("old")] });
  const [prompt] = prepare(messages, { settings: ON, model }).history;
  expect(prompt).toMatchObject({
    attachments: [],
    content: expect.stringContaining("原消息包含图片"),
  });
});

test("without settings, a turn that is too long is passed over for older ones", () => {
  const messages = [
    ...chatTurns(1, 2000),
    ...chatTurn(2, { content: "雨".repeat(13_000) }),
    ...chatTurn(3),
  ];
  expect(prepare(messages, {})).toMatchObject({
    runs: ["run_1", "run_3"],
    omission: { omittedTurns: 1 },
  });
});

test("a reply of which an earlier version stored only the last piece is sent whole", () => {
  const step = (type: "response" | "thinking", content: string) =>
    ({ id: content, type, content, createdAt: "2026-01-01" }) as const;
  const processingSteps = [step("response", "上"), step("thinking", "想"), step("response", "下")];
  const [, reply] = prepare(chatTurn(1, { content: "下", processingSteps }), {}).history;
  expect(reply?.content).toBe("上下");
});

test("what was asked and said in interrupted runs goes on with the next complete turn", () => {
  const stopped = chatTurn(2, { content: "一、雨夜", status: "cancelled" }, { content: "列大纲" });
  const failed = [3, 4, 5, 6].flatMap((n) =>
    chatTurn(n, { content: "", status: "error" }, { content: "继续" }),
  );
  const answered = chatTurn(7, { content: "二、天晴" }, { content: "继续" });
  const { history, runs } = prepare([...chatTurn(1), ...stopped, ...failed, ...answered], {
    settings: ON,
  });
  expect(runs).toEqual(["run_1", "run_7"]);
  expect(history.slice(2).map(({ content }) => content)).toEqual([
    expect.stringMatching(/^列大纲\n\n（.*中断了.*\n一、雨夜\n）\n\n继续$/),
    "二、天晴",
  ]);
});

test("what a provider has refused stays out for its model, whoever has answered it", () => {
  const text = "甲".repeat(20_000);
  const error = { code: "protocol", message: "模型服务拦截了本次请求或回复", status: 400 } as const;
  const tooLong = {
    code: "configuration",
    message: "内容超出了模型的上下文",
    status: 413,
  } as const;
  const refused = { status: "error", content: "", error, modelConfigId: "a" } as const;
  const messages = [
    ...chatTurn(1, refused, { content: text }),
    ...chatTurn(2, { modelConfigId: "b" }),
    ...chatTurn(3, { modelConfigId: "b" }, { content: text }),
    // Here the prompt has passed.
    ...chatTurn(4, { ...refused, content: "雨夜，" }, { content: "乙" }),
    ...chatTurn(5, { modelConfigId: "b" }, { content: "乙" }),
    // And here it has been answered before.
    ...chatTurn(6, { modelConfigId: "a" }, { content: "继续" }),
    ...chatTurn(7, refused, { content: "继续" }),
    ...chatTurn(8, { modelConfigId: "b" }, { content: "继续" }),
    // What was too long here is the chat.
    ...chatTurn(9, { ...refused, error: tooLong }, { content: "丙" }),
    ...chatTurn(10, { modelConfigId: "b" }, { content: "丙" }),
  ];
  const historyOf = (id: string) => prepare(messages, { model: modelConfig(id), settings: ON });
  expect(historyOf("a").runs).toEqual(["run_2", "run_5", "run_6", "run_8", "run_10"]);
  expect(JSON.stringify(historyOf("a").history)).not.toContain("甲");
  expect(historyOf("c").runs).toEqual(["run_2", "run_3", "run_5", "run_6", "run_8", "run_10"]);
});

test("a prompt over the budget is refused", () => {
  expect(() => prepare([], { settings: ON, prompt: "雨".repeat(15_000) })).toThrow(
    "超过当前可用的",
  );
});

test.each([
  [undefined, undefined, undefined],
  ["ready", "ready", undefined],
  ["keyless", undefined, true],
  ["deleted", undefined, true],
])("the summary model %s gives %s, with the fallback flag %s", (summaryModelId, chosen, flag) => {
  const settings = {
    ...DEFAULT_CONTEXT_COMPACTION_SETTINGS,
    ...(summaryModelId && { summaryModelId }),
  };
  const models = [modelConfig("ready"), modelConfig("keyless")];
  const run = resolveContextCompactionRun(settings, [], models, { ready: true });
  expect([run.summaryModel?.id, run.summaryModelFallback]).toEqual([chosen, flag]);
});

test("a long document loses its middle, and no character is cut in half", () => {
  const whole = "雨".repeat(20_000);
  expect(createDocumentSnapshot(whole)).toMatchObject({ content: whole, truncated: false });

  const { content, ...facts } = createDocumentSnapshot(`首${"😀".repeat(10_000)}尾`);
  expect(facts).toEqual({ originalLength: 20_002, truncated: true });
  const [start, , end] = content.split("\n\n");
  expect([start, end]).toEqual([`首${"😀".repeat(4999)}`, `${"😀".repeat(4999)}尾`]);
});
