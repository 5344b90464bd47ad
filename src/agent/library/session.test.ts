import { afterEach, beforeEach, expect, test } from "vitest";
import { onAbort } from "@/agent/transport/http/abort";
import type { WebSearchSession } from "@/agent/web-search/session";
import type { LibraryAgentEvent } from "@/domain/catalog/agent/events";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { DEFAULT_CONTEXT_COMPACTION_SETTINGS } from "@/domain/conversation/compaction/context-compaction";
import { agentProcessEventSchema } from "@/domain/conversation/replies/process-record";
import { parse } from "@/domain/core/schema";
import type { ModelUsageRecord } from "@/domain/models/usage-records";
import { memoryPlatform } from "@/platform/memory/platform";
import { chatTurn } from "../../../tests/support/agent/chat-turns";
import { libraryRunSpec, librarySnapshot } from "../../../tests/support/agent/library-agent";
import { modelConfig } from "../../../tests/support/models/configs";
import { type ModelServer, startModelServer } from "../../../tests/support/models/server";
import type { LibraryAgentRunSpec } from "./run-spec";
import { createKilnLibraryAgentSession, type LibraryAgentSessionOptions } from "./session";
import { createLibraryToolState } from "./tools/state";

const CREATE = {
  id: "c1",
  name: "create_material_entry",
  arguments: { stage_id: "intro", title: "开场", name: "开场", description: "开头", body: "正文" },
};

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(() => server.close());

interface Setup extends Partial<LibraryAgentSessionOptions> {
  readonly getApiKey?: () => Promise<string | null>;
}

function openSession({ getApiKey = async () => "key", ...options }: Setup = {}) {
  const usage: ModelUsageRecord[] = [];
  const session = createKilnLibraryAgentSession(
    { getApiKey },
    {
      platform: memoryPlatform({ fetch }),
      usage: { record: async (record) => void usage.push(record) },
      retryPolicy: { delaysMs: [0, 0] },
      onTransportDiagnostic: () => {},
      ...options,
    },
  );
  const model = modelConfig("test-model", { baseUrl: server.baseUrl });
  let stop = new AbortController();
  const start = (changes: Partial<LibraryAgentRunSpec> = {}) => {
    stop = new AbortController();
    return session.run(libraryRunSpec({ model, ...changes }), stop.signal);
  };

  /** Reads a run to its end, and checks what must hold of every run. */
  async function run(changes: Partial<LibraryAgentRunSpec> = {}, stopAt?: string) {
    const events: LibraryAgentEvent[] = [];
    for await (const event of start(changes)) {
      events.push(event);
      if (kindOf(event) === stopAt) stop.abort();
    }
    const process = events.flatMap((event) =>
      event.type === "process" ? [parse(agentProcessEventSchema, event.event)] : [],
    );
    const kinds = events.map(kindOf);
    expect(process.map(({ sequence }) => sequence)).toEqual(process.map((_, at) => at + 1));
    expect(kinds[0]).toBe("run-start");
    expect(kinds.slice(kinds.indexOf("run-end"))).toEqual(["run-end", "end"]);
    return { events, kinds, process, end: events.at(-1) };
  }
  return { start, run, usage };
}

function kindOf(event: LibraryAgentEvent): string {
  return event.type === "process" ? event.event.type : event.type;
}

test("a run reports thinking, its tool, the mutation, its reply and its tokens", async () => {
  server.reply({ thinking: "想想", toolCalls: [CREATE] }, "已提交。");
  const { run, usage } = openSession();
  const { kinds, events, end } = await run();
  expect(kinds.join(" ")).toBe(
    "run-start thinking-delta context-usage tool-start tool-end mutation text-delta context-usage run-end end",
  );
  expect(events[5]).toMatchObject({ toolCallId: "c1", mutation: { title: "开场" } });
  expect(end).toEqual({
    type: "end",
    status: "completed",
    runId: "run",
    domain: "material",
    libraryId: "lib",
  });
  expect(usage).toMatchObject([
    { id: "run:run:turn:1:attempt:1", module: "material-library", actor: "main" },
    { id: "run:run:turn:2:attempt:1" },
  ]);
});

test("a delegated run starts from the given messages, and prefixes ids only for its tools", async () => {
  server.reply({ toolCalls: [CREATE] }, "已提交。");
  const activities: unknown[] = [];
  const { run, usage } = openSession({
    initialMessages: [{ role: "user", content: "主对话", timestamp: 0 }],
    activity: (activity) => activities.push(activity),
  });
  const { kinds, events } = await run({
    delegatedMember: { id: "manager", name: "管理员" },
    toolCallPrefix: "sub",
    sharedState: createLibraryToolState(librarySnapshot()),
  });
  expect(kinds).not.toContain("context-usage");
  expect(events[3]).toMatchObject({
    toolCallId: "c1",
    mutation: { creationId: "pending:material:sub-c1" },
  });
  expect(server.requests[0]?.body?.messages).toMatchObject([
    { content: expect.stringContaining("你继承了主智能体调用时的对话快照") },
    { content: "主对话" },
    { content: "整理一下" },
  ]);
  expect(usage.map(({ actor }) => actor)).toEqual(["subagent", "subagent"]);
  expect(activities).toHaveLength(2);
});

test("web tools come only with the run's switch, and their session ends with the run", async () => {
  server.reply("没搜。", "搜过了。");
  let closed = 0;
  let said: readonly string[] = [];
  const mainSession = { providerId: "deepseek", maxResults: 5, queryHint: "" } as WebSearchSession;
  const { run } = openSession({
    webSearch: {
      async openRunWebSearch({ signal, authorTexts }) {
        onAbort(signal, () => void closed++);
        said = authorTexts;
        return { mainSession };
      },
    },
  });
  await run();
  const [interrupted] = chatTurn(1, {}, { content: "读 https://a.cn" });
  const settings = DEFAULT_CONTEXT_COMPACTION_SETTINGS;
  const contextCompaction = { settings, sourceMessages: [interrupted] };
  await run({ webSearchEnabled: true, contextCompaction });
  expect(said).toContain("读 https://a.cn");
  const [without, withTools] = server.requests.map(({ body }) => body);
  expect(JSON.stringify(without)).not.toContain("web_search");
  expect(withTools?.tools?.at(-1)?.function.name).toBe("web_search");
  expect(withTools?.messages[0]?.content).toContain("【本轮额外联网工具】");
  expect(closed).toBe(1);
});

test("bad arguments and made-up tools give events that a chat can store", async () => {
  const madeUp = { name: "x".repeat(200), arguments: {} };
  server.reply({ toolCalls: [{ ...CREATE, arguments: {} }, madeUp] }, "算了。");
  const { process, kinds } = await openSession().run();
  const failed = { status: "failed", resultSummary: "工具执行失败，请检查参数后重试。" };
  expect(process.filter(({ type }) => type === "tool-end")).toMatchObject([failed, failed]);
  expect(kinds).not.toContain("mutation");
});

test("a dropped reply is taken back and tried again, until the attempts are used up", async () => {
  server.reply({ text: "写到一半", cut: "end" }, { status: 503 }, { status: 503 });
  const { events, end } = await openSession().run();
  expect(events.slice(2, 4)).toMatchObject([
    { type: "retry-rollback", discardedTextLength: 4 },
    { event: { summary: "资料库模型连接暂时不可用，将进行第 1/2 次重试。" } },
  ]);
  expect(end).toMatchObject({ status: "failed", error: { code: "server" } });
});

test("an empty reply, a call in its text and a cut one are judged as in a writing run", async () => {
  const call = '<tool_call>{"name": "create_material_entry", "arguments": {}}</tool_call>';
  server.reply("", call, { text: "一半", finishReason: "length" }, call);
  const { run } = openSession();
  expect((await run()).end).toMatchObject({
    status: "failed",
    error: { message: expect.stringMatching(/^模型把工具调用写成了文字/) },
  });
  expect(server.requests.slice(1).map(({ body }) => body?.messages.at(-1)?.content)).toEqual([
    expect.stringMatching(/^上一条回复是空的/),
    expect.stringMatching(/^上一条回复把工具调用写成了文字/),
    expect.stringMatching(/^上一条回复超过了模型单次输出上限/),
  ]);
});

test.each([
  [{ getApiKey: async () => null }, {}, "所选模型还没有配置 API Key。"],
  [{}, { workspace: { ...librarySnapshot(), title: "" } }, "本地工作区数据无法读取，请重试。"],
])("a run that can't start ends as failed (%#)", async (setup, changes, message) => {
  const { end } = await openSession(setup).run(changes);
  expect(end).toMatchObject({ status: "failed", error: { message } });
  expect(server.requests).toEqual([]);
});

test.each([
  ["run-start", { text: "没有人问" }, 0],
  ["text-delta", { text: "写到一半", cut: "hang" }, 1],
  ["retry-scheduled", { status: 503 }, 1],
] as const)("a stop at %s cancels the run and leaves no request open", async (at, reply, sent) => {
  server.reply(reply);
  const { end } = await openSession({ retryPolicy: { delaysMs: [60_000] } }).run({}, at);
  expect(end).toMatchObject({ status: "cancelled" });
  expect(end).not.toHaveProperty("error");
  expect(await Promise.all(server.requests.map(({ closed }) => closed))).toHaveLength(sent);
});

test("one run at a time; a consumer that leaves ends the request and frees the session", async () => {
  server.reply({ text: "写到一半", cut: "hang" }, "好了。");
  const { start, run } = openSession();
  for await (const event of start()) {
    if (event.type !== "text-delta") continue;
    await expect(run()).rejects.toThrow("已有一个资料库任务正在运行。");
    break;
  }
  await server.requests[0]?.closed;
  expect((await run()).end).toMatchObject({ status: "completed" });
});

test("a long conversation is summarised before the first request", async () => {
  const history = Array.from(
    { length: 40 },
    (_, at): ChatMessage => ({
      id: `m${at}`,
      role: at % 2 === 0 ? "user" : "assistant",
      status: "complete",
      content: `第${at}条${"字".repeat(700)}`,
      proposalIds: [],
      createdAt: "2026-01-01T00:00:00.000Z",
    }),
  );
  await server.close();
  server = await startModelServer({ fallback: "之前整理过雨夜。" });
  const { events, end } = await openSession().run({
    model: modelConfig("small", {
      baseUrl: server.baseUrl,
      contextWindow: 32_000,
      maxTokens: 2000,
    }),
    history,
    contextCompaction: { settings: DEFAULT_CONTEXT_COMPACTION_SETTINGS, sourceMessages: history },
  });
  expect(events.slice(1, 3)).toMatchObject([{ phase: "started" }, { phase: "completed" }]);
  const sent = JSON.stringify(server.requests.at(-1)?.body);
  expect(sent).toContain("之前整理过雨夜。");
  expect(sent).not.toContain("第0条");
  expect(end).toMatchObject({ status: "completed" });
});
