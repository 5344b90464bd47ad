import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { AgentTool } from "@/agent/loop/tool";
import { onAbort } from "@/agent/transport/http/abort";
import type { WebSearchSession } from "@/agent/web-search/session";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import { LONG_NINE_TOOLS_SENTENCE } from "@/agent/writing/prompts/long-profile";
import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { DEFAULT_CONTEXT_COMPACTION_SETTINGS } from "@/domain/conversation/compaction/context-compaction";
import type { ModelUsageRecord } from "@/domain/models/usage-records";
import { memoryPlatform } from "@/platform/memory/platform";
import { testTool, toolText } from "../../../../tests/support/agent/agent-loop";
import { memoryQuestions } from "../../../../tests/support/agent/questions";
import {
  runContext,
  shownText,
  UNUSED_SESSION_PORTS,
} from "../../../../tests/support/agent/writing-session";
import { modelConfig } from "../../../../tests/support/models/configs";
import {
  type ModelServer,
  type ScriptedReply,
  startModelServer,
} from "../../../../tests/support/models/server";
import type { SessionOptions } from "./services";
import { createKilnMobileAgentSession } from "./session";

const TOOL = "spawn_subagent";
const CALL = { toolCalls: [{ name: TOOL, arguments: { n: 1 } }] };
const STOPPED = { status: "cancelled", message: "写作运行已停止。" };
const COMPLETED = { status: "completed", message: "写作运行已完成。" };

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(() => server.close());

interface Setup extends Partial<SessionOptions> {
  readonly getApiKey?: () => Promise<string | null>;
  readonly execute?: AgentTool["execute"];
}

function openSession({ getApiKey = async () => "key", execute, ...options }: Setup = {}) {
  const usage: ModelUsageRecord[] = [];
  const executed: string[] = [];
  const tool = testTool(TOOL, {
    execute: async (id, ...rest) => {
      executed.push(id);
      return execute?.(id, ...rest) ?? toolText("好了");
    },
  });
  const stops = new Map<string, AbortController>();
  const stopOf = (runId: string) => {
    const stop = stops.get(runId) ?? new AbortController();
    stops.set(runId, stop);
    return stop;
  };
  const port = createKilnMobileAgentSession(
    { getApiKey },
    {
      ...UNUSED_SESSION_PORTS,
      platform: memoryPlatform({ fetch: (url, request) => fetch(url, request) }),
      usage: { record: async (record) => void usage.push(record) },
      retryPolicy: { delaysMs: [0, 0] },
      createSpawnSubagentTool: () => tool,
      onTransportDiagnostic: () => {},
      ...options,
    },
  );

  const session = {
    run: (spec: WritingAgentRunContext) => port.run(spec, stopOf(spec.runId).signal),
    stop: (runId: string) => stopOf(runId).abort(),
  };

  /** Reads a run to its end, and checks what must hold of every run. */
  async function run(
    changes: Partial<WritingAgentRunContext> = {},
    onEvent?: (event: WritingAgentEvent) => void,
  ) {
    const events: WritingAgentEvent[] = [];
    for await (const event of session.run(runContext(server.baseUrl, changes))) {
      events.push(event);
      onEvent?.(event);
    }
    const types = events.map(({ type }) => type);
    expect(events.map(({ sequence }) => sequence)).toEqual(events.map((_, at) => at + 1));
    expect([types.lastIndexOf("run-start"), types.indexOf("run-end")]).toEqual([
      0,
      types.length - 1,
    ]);
    stops.clear();
    await requestsClosed();
    const notices = events.flatMap((event) =>
      event.type === "retry-scheduled" ? event.summary : [],
    );
    return { events, types, notices, text: shownText(events), end: events.at(-1) };
  }
  return { session, run, usage, executed };
}

function requestsClosed() {
  return Promise.all(server.requests.map(({ closed }) => closed));
}

function lastSent() {
  return server.requests.at(-1)?.body?.messages ?? [];
}

const QUESTIONS = [{ id: "q", question: "谁赢？" }];
const ASK = {
  toolCalls: [{ id: "call_0", name: "ask_user_question", arguments: { questions: QUESTIONS } }],
};
/** A run that may ask its author. */
const ASKING = {
  projectId: "book_a",
  workspaceType: "short",
  toolExecutor: {} as WritingAgentToolExecutor,
  libraryManagement: { definitions: [], parentPrompt: "", prepare: () => Promise.reject() },
} as const;

const untilAborted: AgentTool["execute"] = (_id, _args, signal) =>
  new Promise((resolve) => onAbort(signal, () => resolve(toolText("迟到"))));

test("a run streams thinking, a tool call and text, and records each reply's usage", async () => {
  const repeated = { toolCalls: [{ id: "call_0", name: TOOL, arguments: {} }] };
  server.reply({ thinking: "想", ...repeated }, repeated, {
    text: "写好了",
    usage: { input: 7, output: 2 },
  });
  const { run, usage, executed } = openSession();
  const { types, text, events, end } = await run({ systemPrompt: LONG_NINE_TOOLS_SENTENCE });

  const call = "context-usage tool-start tool-end";
  expect(types.join(" ")).toBe(
    `run-start thinking-delta ${call} ${call} text-delta context-usage run-end`,
  );
  expect([text, events.at(-2), end]).toMatchObject(["写好了", { contextTokens: 9 }, COMPLETED]);
  expect(usage.map(({ id }) => id)).toEqual(["run:main:1", "run:main:2", "run:main:3"]);
  expect(executed).toEqual(["call_0", "call_1"]);
  expect(lastSent()).toMatchObject([
    {
      content: expect.stringMatching(
        /^Use only.*\n\n【本轮实际可用工具（含委派）】\n- spawn_subagent（/,
      ),
    },
    { role: "user", content: "写一段" },
    { tool_calls: [{ id: "call_0" }] },
    { tool_call_id: "call_0", content: "好了" },
    { tool_calls: [{ id: "call_1" }] },
    { tool_call_id: "call_1" },
  ]);
});

test("a question waits for its answer or a stop, also when its call id repeats", async () => {
  server.reply(ASK, ASK, "unused");
  const authorTexts: string[] = [];
  const { webSearch } = UNUSED_SESSION_PORTS;
  const searching: Partial<WebSearchSession> = {
    addAuthorText: (text) => void authorTexts.push(text),
  };
  const questions = memoryQuestions();
  const { session, run } = openSession({
    questions,
    webSearch: {
      ...webSearch,
      openRunWebSearch: async (spec) => ({
        ...(await webSearch.openRunWebSearch(spec)),
        session: searching as WebSearchSession,
      }),
    },
  });
  const asked = new Set<string>();
  const { end } = await run(ASKING, (event) => {
    if (event.type !== "question") return;
    const { id, questions: items } = event.question;
    if (asked.add(id).size === 2) return session.stop("run");
    const selections = items.map((item) => ({ questionId: item.id, optionId: null, text: "她" }));
    void questions.answer({ questionSetId: id, selections, answeredAt: event.occurredAt });
  });
  expect([end, lastSent().at(-1)]).toMatchObject([
    STOPPED,
    { role: "tool", content: expect.stringContaining("她") },
  ]);
  expect(authorTexts).toEqual(["她"]); // so the agent may open an address in it
});

describe("a long history", () => {
  const history = Array.from({ length: 20 }, (_, at): ChatMessage => {
    const role = at % 2 === 0 ? "user" : "assistant";
    const stored = {
      status: "complete",
      createdAt: "2026-01-01T00:00:00Z",
      proposalIds: [],
    } as const;
    return { ...stored, id: `m${at}`, runId: `r${at >> 1}`, role, content: "字".repeat(1000) };
  });
  const settings = { ...DEFAULT_CONTEXT_COMPACTION_SETTINGS, budgetTokens: 16_000 };
  const changes = { history, contextCompaction: { settings, sourceMessages: history } };

  test("is summarised before the first turn, and the system prompt stays", async () => {
    server.reply("前情提要", "好");
    const { types, end } = await openSession().run(changes);
    expect(types.slice(1, 4)).toEqual(["context-compaction", "context-compaction", "text-delta"]);
    expect([end, ...lastSent().slice(0, 2)]).toMatchObject([
      COMPLETED,
      { role: "system", content: expect.stringContaining("规则") },
      { content: expect.stringContaining("前情提要") },
    ]);
  });

  test("whose summary is stopped starts no turn", async () => {
    const { session, run } = openSession();
    server.reply(() => {
      session.stop("run");
      return { silent: true };
    });
    expect([(await run(changes)).end, server.requests.length]).toMatchObject([STOPPED, 1]);
  });
});

describe("a run that can't start fails before any event or request", () => {
  const anthropic = modelConfig("m", { api: "anthropic-messages", reasoning: false });
  const image = {
    ...({ id: "i", name: "a.png", size: 1, kind: "image", mediaType: "image/png" } as const),
    ...{ digest: "a".repeat(64), width: 1, height: 1 },
  };
  const hot = { approvalMode: "auto", thinkingLevel: "off", temperature: 1.5 } as const;

  test.each<[string, Setup, Partial<WritingAgentRunContext>]>([
    ["还没有配置 API Key", { getApiKey: async () => null }, {}],
    ["不支持图片输入", {}, { model: modelConfig("deepseek-chat"), attachments: [image] }],
    ["没有装配执行端口", {}, { toolNames: ["read"] }],
    ["温度范围为 0 到 1", {}, { model: anthropic, runSettings: hot }],
  ])("%s", async (message, setup, changes) => {
    const run = openSession(setup).run(changes, () => expect.unreachable());
    await expect(run).rejects.toThrow(message);
    expect(server.requests).toEqual([]);
  });

  test("but a provider that needs no key runs without one", async () => {
    server.reply("好");
    const model = modelConfig("m", { provider: "ollama", baseUrl: server.baseUrl });
    await openSession({ getApiKey: async () => null }).run({ model });
    expect(server.requests[0]?.headers.authorization).toBe("Bearer ollama");
  });
});

describe("a failed attempt", () => {
  const NETWORK = "网络连接波动，将进行第 1/2 次重试。";

  test.each<[string, ScriptedReply, string]>([
    ["a dropped line", { text: "写到一半就断了的一段话", cut: "drop" }, NETWORK],
    ["a body that ends early", { text: "一半", cut: "end" }, NETWORK],
    ["a body that ends inside an event", { text: "一半", cut: "mid-event" }, NETWORK],
    ["a line dropped after a tool call", { text: "一半", ...CALL, cut: "drop" }, NETWORK],
    ["an overloaded server", { status: 503 }, "模型服务暂时不可用，将进行第 1/2 次重试。"],
    ["a rate limit", { status: 429 }, "模型服务限制了请求频率，将进行第 1/2 次重试。"],
    [
      "the site's time-out",
      { status: 504, body: { error: { code: "upstream_timeout" } } },
      "小站等待上游模型超时，将进行第 1/1 次重试。",
    ],
  ])("is repeated without a trace after %s", async (_, failure, notice) => {
    server.reply({ text: "先看看。", ...CALL }, failure, "整段");
    const { run, usage, executed } = openSession();
    const { text, notices, end } = await run();
    expect([text, notices, end]).toMatchObject(["先看看。整段", [notice], COMPLETED]);
    expect(server.requests[2]?.body).toEqual(server.requests[1]?.body);
    expect(executed).toHaveLength(1);
    expect(usage.map(({ status }) => status)).toEqual(["completed", "failed", "completed"]);
  });

  test.each<[ScriptedReply, string]>([
    [{ status: 402 }, "rate-limit"],
    [{ status: 429, body: { error: { code: "insufficient_quota" } } }, "rate-limit"],
    [{ status: 429, body: "Monthly usage limit reached" }, "rate-limit"],
    [{ status: 429, body: { error: { code: "1113", message: "余额不足，请充值" } } }, "rate-limit"],
    [{ status: 401 }, "authentication"],
    [{ text: "一半", finishReason: "content_filter" }, "protocol"],
  ])("is final after %j", async (failure, code) => {
    server.reply(failure, "unused");
    const { end } = await openSession().run();
    expect([end, server.requests.length]).toMatchObject([{ status: "failed", error: { code } }, 1]);
  });

  test.each<[ScriptedReply, string]>([
    [{ silent: true }, "模型等待首段内容超过 1 秒，请稍后重试。"],
    [{ text: "一半", cut: "hang" }, "模型超过 1 秒没有返回新内容，请稍后重试。"],
  ])("ends the run when the server keeps silent: %j", async (silence, message) => {
    server.reply(silence, silence);
    const { run, usage } = openSession({ idleTimeoutMs: 1000, retryPolicy: { delaysMs: [0] } });
    const { notices, end } = await run();
    expect(notices).toEqual(["模型超过 1 秒没有返回新内容，将进行第 1/1 次重试。"]);
    expect([end, usage.length]).toMatchObject([{ status: "failed", message }, 2]);
  });
});

describe("the reply guard", () => {
  const CUT = {
    toolCalls: [...CALL.toolCalls, { name: TOOL, arguments: '{"n":' }],
    finishReason: "length",
  };

  test("runs no call of a cut reply, and asks for it again", async () => {
    server.reply(CUT, "短一些");
    const { run, executed } = openSession();
    const { events, end } = await run();
    const failed = { status: "failed", resultSummary: expect.stringContaining("was not executed") };
    expect(events.filter(({ type }) => type === "tool-end")).toMatchObject([failed, failed]);
    expect([executed, end]).toMatchObject([[], COMPLETED]);
    expect(JSON.stringify(lastSent().at(-1))).toContain("被截断：其中的工具调用没有执行");
  });

  test("goes on while calls bring something new, and ends at the third cut without", async () => {
    const thinking = { thinking: "想了很久", finishReason: "length" };
    server.reply(CUT, CUT, CALL, thinking, CALL, CUT, CUT, "unused");
    const { run, executed } = openSession();
    const { end } = await run();
    expect(end).toMatchObject({
      status: "failed",
      error: { code: "protocol", message: expect.stringMatching(/^回复连续 3 次超过.*没有执行/) },
    });
    expect([server.requests.length, executed.length]).toEqual([7, 2]);
  });

  test("speaks of lost calls only where there were any", async () => {
    const cut = { text: "写了一半", finishReason: "length" };
    server.reply(cut, cut, cut);
    const { end } = await openSession().run();
    expect(end).toMatchObject({ message: expect.stringMatching(/被截断。请调低思考强度/) });
    expect(lastSent().at(-1)?.content).toMatch(/^上一条回复超过了模型单次输出上限，被截断。请精简/);
  });

  test("asks once after an empty reply, which it does not send back", async () => {
    server.reply("", " \n", "unused");
    const { end } = await openSession().run();
    expect([end, server.requests.length]).toMatchObject([COMPLETED, 2]);
    expect(lastSent().map(({ role }) => role)).toEqual(["system", "user", "user"]);
    expect(JSON.stringify(lastSent().at(-1))).toContain("上一条回复是空的");
  });
});

describe("a weak model", () => {
  test.each([
    '<tool_call>\n{"name": "read", "arguments": {}}\n</tool_call>',
    '我来读一下。\n```json\n{"name": "read", "arguments": {"id": "a"}}\n```',
  ])("is told once that a call in its text was not made: %j", async (text) => {
    const { run } = openSession();
    for (const claim of [text, "好的，已经改好了。"]) {
      server.reply(text, claim);
      expect((await run()).end).toMatchObject({
        status: "failed",
        error: { message: expect.stringMatching(/^模型把工具调用写成了文字，这一步没有执行/) },
      });
    }
    expect(lastSent().at(-1)?.content).toContain("把工具调用写成了文字");
    server.reply(text, CALL, "好了");
    expect((await run()).end).toMatchObject(COMPLETED);
    expect(server.requests).toHaveLength(7);
  });

  test("is stopped when it only repeats itself, and the author reads why", async () => {
    server.reply(...Array(5).fill(CALL), "unused");
    const { end } = await openSession().run();
    const message = expect.stringMatching(/^模型反复发出同样的工具调用/);
    expect(end).toMatchObject({ status: "failed", error: { code: "protocol", message } });
  });

  test("is not taken at its word where it quotes JSON", async () => {
    server.reply('```json\n{"name": "林晚", "age": 20}\n```');
    await openSession().run();
    expect(server.requests).toHaveLength(1);
  });

  test("gets a call back that can't be read, and can go on", async () => {
    const broken = { toolCalls: [{ name: TOOL, arguments: "{'n': 1}" }] };
    const repaired = { toolCalls: [{ name: `functions.${TOOL}`, arguments: '{"n": "1",}' }] };
    server.reply(broken, repaired, "好");
    const { run, executed } = openSession();
    expect((await run()).end).toMatchObject(COMPLETED);
    expect(executed).toHaveLength(1);
    expect(lastSent().filter(({ role }) => role === "tool")).toMatchObject([
      { content: expect.stringContaining("Send the whole call again") },
      { content: "好了" },
    ]);
  });
});

describe("a stop", () => {
  test("at every step before the first request ends the run, and the next one works", async () => {
    const contextCompaction = { settings: DEFAULT_CONTEXT_COMPACTION_SETTINGS, sourceMessages: [] };
    for (const changes of [{}, { contextCompaction }]) {
      // Nothing before the request waits for a timer or a socket, so these are all the points.
      let requested = false;
      for (let steps = 0; !requested; steps++) {
        const silent = () => {
          requested = true;
          return new Promise<never>(() => {});
        };
        const { session, run } = openSession({ platform: memoryPlatform({ fetch: silent }) });
        const running = run(changes);
        for (let step = 0; step < steps; step++) await undefined;
        session.stop("run");
        expect((await running).types).toEqual(["run-start", "run-end"]);
        expect((await running).end).toMatchObject(STOPPED);
      }
    }
    const { session, run } = openSession();
    session.stop("run");
    expect([(await run()).end, server.requests]).toMatchObject([STOPPED, []]);
    server.reply("好");
    expect((await run()).end).toMatchObject(COMPLETED);
  });

  test("hangs up on a server that has not answered", async () => {
    const { session, run, usage } = openSession();
    server.reply(() => {
      session.stop("run");
      return { silent: true };
    });
    expect([(await run()).end, usage]).toMatchObject([STOPPED, [{ status: "cancelled" }]]);
  });

  const WAITING: [WritingAgentEvent["type"], ScriptedReply][] = [
    ["thinking-delta", { thinking: "想", cut: "hang" }],
    ["text-delta", { text: "一半", ...CALL, cut: "hang" }],
    ["tool-start", { toolCalls: [...CALL.toolCalls, ...CALL.toolCalls] }],
    ["question", ASK],
    ["retry-scheduled", { status: 503 }],
  ];
  const patient = () => ({
    execute: untilAborted,
    retryPolicy: { delaysMs: [60_000] },
    questions: memoryQuestions(),
  });

  test.each(WAITING)("after %s ends the run and its questions", async (point, reply) => {
    server.reply(reply, "unused");
    const { session, run, executed } = openSession(patient());
    const { events, end } = await run(ASKING, ({ type }) => {
      if (type === point) session.stop("run");
    });
    expect([end, server.requests.length]).toMatchObject([STOPPED, 1]);
    const isCalling = point === "tool-start" || point === "question";
    const toolEnds = isCalling ? [{ status: "cancelled" }] : [];
    expect(events.filter(({ type }) => type === "tool-end")).toMatchObject(toolEnds);
    expect(executed.length).toBeLessThanOrEqual(toolEnds.length);
  });

  test.each(WAITING)("of the consumer after %s releases everything", async (point, reply) => {
    server.reply(reply, "下一次");
    let searching = false;
    const webSearch = {
      async openRunWebSearch({ signal }: { signal: AbortSignal }) {
        searching = true;
        onAbort(signal, () => {
          searching = false;
        });
        return {};
      },
    };
    const { session, run, usage } = openSession({ ...patient(), webSearch });
    for await (const { type } of session.run(runContext(server.baseUrl, ASKING))) {
      if (type === point) break;
    }
    await requestsClosed();
    expect(searching).toBe(false);
    expect((await run({ runId: "next" })).text).toBe("下一次");
    expect(usage[0]?.id).toBe("run:main:1");
  });
});
