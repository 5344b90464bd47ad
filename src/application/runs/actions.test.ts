import { describe, expect, test, vi } from "vitest";
import { textAttachment } from "@/domain/conversation/attachments/attachments";
import { isRead } from "@/domain/conversation/conversation";
import { MemoryDisk } from "@/platform/memory/files";
import type { Platform } from "@/platform/platform";
import {
  composeWith,
  type EventBody,
  scriptedAgent,
} from "../../../tests/support/agent/scripted-agent";
import {
  AgentApp,
  askWeather,
  failDisk,
  hookedFiles,
  overwrite,
  startAgentApp,
  toolCall,
} from "../../../tests/support/apps/agent";
import { required } from "../../../tests/support/required";

const contents = (app: AgentApp) => app.state.conversation.messages.map(({ content }) => content);
const failure = (message: string) => ({ status: "failed", error: { message } });

describe("sending", () => {
  test("is refused without a model, a key or a prompt, and adds nothing", async () => {
    const app = await startAgentApp();
    expect(await app.state.sendPrompt("  ")).toEqual({ status: "busy" });
    await app.state.deleteApiKey("test-model");
    expect(await app.state.sendPrompt("写吧")).toMatchObject(
      failure("所选模型还没有配置 API Key。"),
    );
    const fresh = await new AgentApp(app.server, new MemoryDisk(), {}).start();
    await fresh.state.sendPrompt("写吧");
    expect(fresh.state.lastError?.message).toBe("请先在“自定义模型”页新增可用模型。");
    expect([contents(app), contents(fresh), app.server.requests]).toEqual([[], [], []]);
  });

  test.each(["short", "script", "long"] as const)(
    "streams a reply with a tool call in a %s work, and all of it is there after a restart",
    async (work) => {
      const app = await startAgentApp({ work });
      const chapter = await app.chapter(0);
      await app.state.selectWorkspaceDocument(chapter.selection);
      app.state.updateDocument("他推开门。");
      app.server.reply(
        { ...toolCall("read", chapter.target, "先读一下。"), thinking: "想一想" },
        "写得不错。",
      );
      const run = app.state.sendPrompt(" 看看 ");
      expect(await app.state.sendPrompt("再看看")).toEqual({ status: "busy" });
      expect((await run).status).toBe("done");
      expect(app.state).toMatchObject({ activeRunId: null, lastError: null });
      expect(app.toolResults()).toEqual([expect.stringContaining("他推开门。")]);

      const restarted = await app.restart();
      expect(restarted.state.conversation).toEqual(app.state.conversation);
      expect(contents(restarted)).toEqual(["看看", "写得不错。"]);
      expect(restarted.reply).toMatchObject({
        status: "complete",
        contextTokens: expect.any(Number),
        processingSteps: ["thinking", "response", "tool", "response"].map((type) => ({ type })),
      });
    },
  );

  test("works before the first work exists", async () => {
    const app = await startAgentApp({ work: null });
    app.server.reply("你好。");
    await app.state.sendPrompt("你好");
    expect(contents(await app.restart())).toEqual(["你好", "你好。"]);
  });

  test("waits while an earlier conversation is read, so that none goes to the one before", async () => {
    const first = await startAgentApp();
    first.server.reply("旧答", "新答");
    await first.state.sendPrompt("旧");
    const { activeSessionId } = first.state.conversation;
    await first.state.startNewConversation();
    await first.state.sendPrompt("新");
    const app = await first.restart();
    const opening = app.state.selectConversation(activeSessionId);
    expect(await app.state.sendPrompt("接着")).toEqual({ status: "busy" });
    expect((await opening).status).toBe("done");
    expect(contents(app)).toEqual(["旧", "旧答"]);
  });

  test("takes the prompt back when it cannot be saved", async () => {
    const { hooks, device } = hookedFiles();
    const app = await startAgentApp({ device });
    hooks.before = (method) => method === "writeText" && failDisk();
    expect((await app.state.sendPrompt("写吧")).status).toBe("failed");
    hooks.before = () => {};
    await app.state.flushPending();
    expect([contents(app), contents(await app.restart()), app.server.requests]).toEqual([
      [],
      [],
      [],
    ]);
  });
});

describe("the end of a run", () => {
  test("killed in mid-stream, the app keeps what had arrived", async () => {
    const app = await startAgentApp();
    app.server.reply({ text: "雨一直下", cut: "hang" });
    const run = app.state.sendPrompt("写吧");
    await app.until((state) => app.reply.content !== "" && state.conversationSaveState !== "saved");
    await app.until((state) => state.conversationSaveState === "saved");
    expect((await app.restart()).reply).toMatchObject({
      content: "雨一直下",
      status: "cancelled",
      error: { message: "上次执行已中断，已保存的内容已保留。你可以重新发送任务。" },
    });
    app.state.stopRun();
    await run;
  });

  const start: EventBody = { type: "run-start", activeTarget: null };
  const text = (delta: string) => ({ type: "text-delta", delta }) as const;

  test.each<[string, () => Iterable<EventBody>, object]>([
    [
      "a stream without an end",
      () => [start, text("雨")],
      { status: "error", error: { message: "生成任务提前结束，没有收到完成状态。" } },
    ],
    [
      "a stream that throws",
      function* () {
        yield text("雨");
        throw new Error("Broken.");
      },
      { status: "error", error: { code: "unknown" } },
    ],
    [
      "foreign, repeated, malformed and late events",
      () => [
        text("雨"),
        { ...text("甲"), sequence: 1 },
        { ...text("乙"), runId: "other" },
        { ...text("丙"), projectId: "book_other" },
        { ...text("丁"), occurredAt: "never" },
        { type: "run-end", status: "completed", message: "" },
        text("戊"),
        { type: "run-end", status: "failed", message: "" },
      ],
      { status: "complete" },
    ],
  ])("after %s the reply has its text and one end", async (_, script, end) => {
    const compose = composeWith(() => ({ agent: scriptedAgent(script) }));
    const app = await startAgentApp({ compose });
    expect((await app.state.sendPrompt("写吧")).status).toBe("done");
    expect((await app.restart()).reply).toMatchObject({ content: "雨", ...end });
  });

  test("going to the background saves text that still waits for its batch", async () => {
    let saved = "";
    async function* script() {
      yield text("雨");
      await app.state.flushPending();
      saved = (await app.restart()).reply.content;
    }
    const compose = composeWith(() => ({ agent: scriptedAgent(script) }));
    const app = await startAgentApp({ compose });
    vi.useFakeTimers();
    await app.state.sendPrompt("写吧").finally(() => vi.useRealTimers());
    expect(saved).toBe("雨");
  });

  test("a stop at every point leaves one end, nothing open, and room for the next prompt", async () => {
    for (let point = 0, wasStopped = true; wasStopped; point += 1) {
      // Every change of the state and every file that is written is such a point.
      let passed = Number.NEGATIVE_INFINITY;
      wasStopped = false;
      const pass = () => {
        if (app.state.activeRunId === null || passed++ !== point) return;
        wasStopped = true;
        app.state.stopRun();
      };
      const { hooks, device } = hookedFiles();
      const app = await startAgentApp({ device });
      const chapter = await app.chapter(0);
      const script = [askWeather(), ...overwrite(chapter, "雨停了。"), "写好了。"];
      let turn = 0;
      const next = () => script[turn++] ?? "好。";
      app.server.reply(next, next, next, next, next);
      hooks.before = (method) => method === "move" && pass();
      app.store.subscribe(pass);
      void app
        .until(({ liveAgentEvents }) => liveAgentEvents.some(({ type }) => type === "question"))
        .then(() => app.state.agentQuestionState.orderedQuestionIds.join())
        .then(app.state.cancelAgentQuestionRequest);
      passed = 0;
      await app.state.sendPrompt("写吧");
      passed = Number.NEGATIVE_INFINITY;

      const at = `stopped at ${point}`;
      const ends = app.reply.agentEvents?.filter(({ type }) => type === "run-end") ?? [];
      expect(["cancelled", "complete"], at).toContain(app.reply.status);
      expect(ends, at).toHaveLength(app.reply.agentEvents ? 1 : 0);
      expect(app.state.lastError, at).toBeNull();
      const restarted = await app.restart();
      for (const { state, proposals, reply } of [app, restarted]) {
        const questions = Object.values(state.agentQuestionState.requestsById);
        expect(
          questions.filter(({ question }) => question.status === "pending"),
          at,
        ).toEqual([]);
        expect(
          proposals.map(({ id }) => id),
          at,
        ).toEqual(reply.proposalIds);
      }
      expect(restarted.reply, at).toEqual(app.reply);
      const isApplied = app.proposals[0]?.status === "applied";
      expect(await app.storedText(chapter.selection), at).toBe(isApplied ? "雨停了。" : "");

      turn = script.length;
      await app.state.sendPrompt("继续");
      expect(app.reply, at).toMatchObject({ status: "complete", content: "好。" });
    }
  }, 120_000);
});

describe("editing a sent prompt", () => {
  const file = textAttachment({ id: "file", name: "大纲.txt", size: 6, text: "大纲" });

  function edit({ state, open }: AgentApp, content = "二改") {
    const { activeSessionId: sessionId, messages } = state.conversation;
    const { id: messageId = "", content: originalContent = "" } = messages.at(-2) ?? {};
    const target = { kind: "workspace", selection: open } as const;
    return { target, sessionId, messageId, originalContent, content };
  }

  async function twoTurns(device?: (platform: Platform) => Platform) {
    const app = await startAgentApp(device && { device });
    app.server.reply("旧答", "一答", "二答", "新答");
    await app.state.sendPrompt("旧");
    await app.state.startNewConversation();
    await app.state.sendPrompt("一");
    await app.state.sendPrompt("二", {}, [file]);
    return app;
  }

  test("replaces it and its reply, and keeps its attachments and the other sessions", async () => {
    const app = await twoTurns();
    const { history } = app.state.conversation;
    for (const stale of [{ originalContent: "别的" }, { content: "长".repeat(20_001) }]) {
      expect(await app.state.rewritePrompt({ ...edit(app), ...stale })).toMatchObject(
        failure("消息已变化或内容无效，请重新打开编辑。"),
      );
    }
    expect((await app.state.rewritePrompt(edit(app))).status).toBe("done");
    expect(JSON.stringify(app.server.requests.at(-1)?.body)).not.toContain("二答");
    const restarted = await app.restart();
    expect(contents(restarted)).toEqual(["一", "一答", "二改", "新答"]);
    expect(restarted.state.conversation.messages[2]?.attachments).toEqual([file]);
    await restarted.state.selectConversation(required(history[0]).id);
    expect(restarted.state.conversation.messages).toEqual(required(history.find(isRead)).messages);
  });

  test("waits until the conversation's proposals are settled", async () => {
    const app = await startAgentApp();
    app.server.reply(...overwrite(await app.chapter(0), "雨。"), "请审阅。", "新答");
    await app.state.sendPrompt("改", { approvalMode: "request-approval" });
    expect(await app.state.rewritePrompt(edit(app))).toMatchObject(
      failure("请先处理待审批提案或问题；详情不可用时请重新打开聊天后重试。"),
    );
    await app.state.approveAgentProposal(app.reservation());
    await app.state.rewritePrompt(edit(app));
    expect(contents(await app.restart())).toEqual(["二改", "新答"]);
  });

  test("shows the old conversation again when the new one was not written", async () => {
    const { hooks, device } = hookedFiles();
    const app = await twoTurns(device);
    hooks.before = (method) => method === "writeText" && failDisk();
    expect((await app.state.rewritePrompt(edit(app))).status).toBe("failed");
    expect(contents(app)).toEqual(["一", "一答", "二", "二答"]);
    hooks.before = () => {};
    await app.state.rewritePrompt(edit(app));
    expect(contents(await app.restart())).toEqual(["一", "一答", "二改", "新答"]);
  });

  test("frees a work that its start failed to read, as sending does", async () => {
    const { hooks, device } = hookedFiles();
    const prepared = await twoTurns(device);
    hooks.before = (_method, path) => path.includes("/agent/proposals") && failDisk();
    const app = await prepared.restart();
    hooks.before = () => {};
    expect((await app.state.rewritePrompt(edit(app))).status).toBe("done");
    expect(contents(await app.restart())).toEqual(["一", "一答", "二改", "新答"]);
  });

  test("asks for a reload when nobody can tell which one is on disk", async () => {
    const { hooks, device } = hookedFiles();
    const app = await twoTurns(device);
    let isDown = false;
    hooks.before = (method) => {
      isDown ||= method === "move";
      if (isDown) failDisk();
    };
    expect(await app.state.rewritePrompt(edit(app))).toMatchObject(
      failure("无法确认会话保存结果，请重新加载工作区后重试。"),
    );
    expect(app.state.phase).toBe("error");
    hooks.before = () => {};
    await app.start();
    await app.state.sendPrompt("三");
    expect(contents(app)).toEqual(["一", "一答", "二", "二答", "三", "新答"]);
  });
});
