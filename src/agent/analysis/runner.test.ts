import { expect, onTestFinished, test, vi } from "vitest";
import type { OneShotServices } from "@/agent/toolkit/one-shot-run";
import { defaultAgentRunSettings } from "@/domain/agent/run-settings";
import { DEFAULT_ANALYSIS_PROFILES } from "@/domain/analysis/defaults";
import type { CustomModelConfig } from "@/domain/models/settings";
import { memoryPlatform } from "@/platform/memory/platform";
import { toolCall } from "../../../tests/support/apps/agent";
import { modelConfig } from "../../../tests/support/models/configs";
import {
  type ScriptedReply,
  type StreamedReply,
  startModelServer,
} from "../../../tests/support/models/server";
import { required } from "../../../tests/support/required";
import { ANALYSIS_BOUNDARY } from "./prompt";
import { createShortAnalysisRunner } from "./runner";

const RESULT = { name: "冷雨", description: "写告别时", content: "少用形容词。" };
const submit = (changes = {}) => toolCall("write_analysis_result", { ...RESULT, ...changes });
const callsOf = ({ toolCalls = [] }: StreamedReply) => toolCalls;
const profile = { ...required(DEFAULT_ANALYSIS_PROFILES[2]), systemPrompt: "拆文风。" };
const importedAt = "2026-03-05T09:07:00.000Z";
const sources = [{ id: "a", title: "雨夜", text: "雨停了。", kind: "paste", importedAt } as const];

async function start(
  replies: readonly ScriptedReply[],
  services: Partial<OneShotServices> = {},
  modelChanges: Partial<CustomModelConfig> = {},
) {
  const server = await startModelServer();
  onTestFinished(() => server.close());
  server.reply(...replies);
  const model = modelConfig("m", { baseUrl: server.baseUrl, ...modelChanges });
  const usageIds: string[] = [];
  const progress: string[] = [];
  const controller = new AbortController();
  const runner = createShortAnalysisRunner({
    keys: { getApiKey: async () => "key" },
    platform: memoryPlatform({ fetch }),
    usage: { record: async ({ id }) => void usageIds.push(id) },
    retryPolicy: { delaysMs: [0] },
    ...services,
  });
  const request = { runId: "r", sources, profile, model, settings: defaultAgentRunSettings(model) };
  const run = () => runner.run(request, controller.signal, (text) => progress.push(text));
  return { server, run, controller, progress, usageIds };
}

test("sends the whole story behind the boundary, retries, and keeps the first valid result", async () => {
  const { server, run, progress, usageIds } = await start([
    { status: 503 },
    submit({ name: " " }),
    { toolCalls: [submit({ name: " 冷雨 " }), submit({ name: "第二份" })].flatMap(callsOf) },
    "unused",
  ]);
  expect(await run()).toEqual(RESULT);

  const { messages, tools } = required(server.requests.at(-1)?.body);
  expect(tools?.map((tool) => tool.function.name)).toEqual(["write_analysis_result"]);
  expect(messages[0]?.content).toBe(`拆文风。\n\n【短篇拆书边界】\n${ANALYSIS_BOUNDARY}`);
  expect(messages[1]?.content).toMatch(/：\n\[\{"id":"a","title":"雨夜","text":"雨停了。"\}\]$/);
  expect(messages.filter(({ role }) => role === "tool").map(({ content }) => content)).toEqual([
    expect.stringContaining("name"),
  ]);
  expect(new Set(progress)).toEqual(
    new Set(["正在分析完整短篇…", "网络波动，准备第 2 次尝试…", "正在提交分析结果…"]),
  );
  expect(usageIds).toEqual([1, 2, 3].map((count) => `r:style:${count}`));
});

test.each<[string, ScriptedReply, string]>([
  ["only talks", "写得真好。", "未收到完整分析结果，请重试。"],
  ["is refused", { status: 401 }, "认证失败，请检查该模型的 API Key。"],
  ["has no credit", { status: 402 }, "模型服务的余额或额度不足，请充值、稍后重试，或换一个模型。"],
  ["is cut off", { text: "写得", finishReason: "length" }, "回复超过了模型的单次输出上限"],
])("a model that %s gives no result, and the author reads why", async (_, reply, told) => {
  await expect((await start([reply])).run()).rejects.toThrow(told);
});

test("an accepted result stands, whatever comes of another call beside it", async () => {
  const calls = [submit(), toolCall("read", {})].flatMap(callsOf);
  const { run, server } = await start([{ toolCalls: calls }, { status: 401 }]);
  expect([await run(), server.requests.length]).toEqual([RESULT, 2]);
});

test("needs a readable key, except for a local model", async () => {
  const noKey = { keys: { getApiKey: async () => null } };
  const locked = { keys: { getApiKey: () => Promise.reject(new Error("Locked.")) } };
  await expect((await start([], noKey)).run()).rejects.toThrow("所选模型尚未配置 API Key。");
  await expect((await start([], locked)).run()).rejects.toThrow("无法读取模型密钥，请重试。");
  const local = await start([submit()], noKey, { provider: "ollama" });
  expect(await local.run()).toEqual(RESULT);
});

test("a stop ends the wait for a retry", async () => {
  const retryPolicy = { delaysMs: [60_000] };
  const { run, controller, progress } = await start([{ status: 503 }], { retryPolicy });
  const running = run();
  await expect.poll(() => progress, { timeout: 10_000 }).toContain("网络波动，准备第 2 次尝试…");
  controller.abort();
  await expect(running).rejects.toThrow("分析已停止。");
});

test("gives up after an hour", async () => {
  const sleep = async () => void vi.advanceTimersByTime(3_600_000);
  const { run } = await start([{ status: 503 }], { retryPolicy: { sleep } });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  await expect(run()).rejects.toThrow("分析请求超时，请重试。");
});
