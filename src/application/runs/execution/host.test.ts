import { expect, test } from "vitest";
import type { AgentExecutionModule, BackgroundExecution } from "@/platform/platform";
import { askWeather, overwrite, startAgentApp } from "../../../../tests/support/apps/agent";
import {
  appendToEntry,
  openLibraryOf,
  startLibraryApp,
  storedLibrary,
} from "../../../../tests/support/apps/library";
import { AGENT_HEADLESS_TASK } from "./host";

type Method = Exclude<keyof AgentExecutionModule, "addListener">;

/** Stands in for the native service, and records what it is told. */
class NativeService implements BackgroundExecution {
  readonly told: string[] = [];
  failing: Method | null = null;
  launches = true;
  private runId = "";
  private readonly tasks = new Map<string, (payload: unknown) => Promise<void>>();
  private readonly listeners = new Set<(payload: unknown) => void>();

  readonly module: AgentExecutionModule = {
    start: async (runId) => {
      this.runId = runId;
      await this.tell("start");
      if (this.launches) void this.launch();
    },
    acknowledge: () => this.tell("acknowledge"),
    update: (_, status) => this.tell("update", status),
    finish: (_, result) => this.tell("finish", result),
    addListener: (_, listener) => {
      this.listeners.add(listener);
      return { remove: () => this.listeners.delete(listener) };
    },
  };

  registerTask = (name: string, task: (payload: unknown) => Promise<void>) =>
    void this.tasks.set(name, task);

  launch(runId = this.runId) {
    return this.tasks.get(AGENT_HEADLESS_TASK)?.({ runId });
  }

  stop(reason?: string, runId = this.runId): void {
    for (const listener of this.listeners) listener({ runId, reason });
  }

  private async tell(method: Method, what: string = method): Promise<void> {
    this.told.push(what);
    if (this.failing === method) throw new Error("The service is gone.");
  }
}

async function appWithService() {
  const service = new NativeService();
  const app = await startAgentApp({
    device: (platform) => ({ ...platform, backgroundExecution: service }),
  });
  return { app, service };
}

test("the service is told each status once, and how the run ended", async () => {
  const { app, service } = await appWithService();
  app.server.reply(askWeather(), "好。");
  const run = app.state.sendPrompt("写吧");
  await app.until((state) => state.agentQuestionState.orderedQuestionIds.length);
  await service.launch(); // a second launch, and events of other runs, change nothing
  service.stop("timeout", "other");
  await app.state.cancelAgentQuestionRequest(`${app.state.agentQuestionState.orderedQuestionIds}`);
  await run;
  expect(service.told.join(" ")).toBe(
    "start acknowledge running waiting-user running saving completed",
  );

  app.server.reply(...overwrite(await app.chapter(0), "雨。"), "请审阅。", { status: 401 });
  await app.state.sendPrompt("改吧", { approvalMode: "request-approval" });
  expect(service.told.at(-1)).toBe("needs-attention");
  await app.state.sendPrompt("再来");
  expect(service.told.at(-1)).toBe("failed");
});

test.each(["start", "acknowledge", "update", "a stop"] as const)(
  "a run that never began because of %s leaves no trace, and the next one runs",
  async (cause) => {
    const { app, service } = await appWithService();
    if (cause === "a stop") service.launches = false;
    else service.failing = cause;
    const run = app.state.sendPrompt("写吧");
    if (cause === "a stop") service.stop("requested");
    expect(await run).toMatchObject({
      error: { message: "后台执行服务未能启动，请回到应用后重新发送。" },
    });
    expect(app.state).toMatchObject({ activeRunId: null, conversation: { messages: [] } });
    expect(service.told.at(-1)).toBe("failed");

    Object.assign(service, { failing: null, launches: true });
    app.server.reply("好。");
    await app.state.sendPrompt("写吧");
    expect(app.reply.content).toBe("好。");
  },
);

const INTERRUPTED = "后台执行已中断，已保存的内容已保留。你可以重新发送任务。";

test.each([
  ["requested", "cancelled", undefined],
  ["timeout", "failed", INTERRUPTED],
  [undefined, "failed", INTERRUPTED],
])("a stop for the reason %s ends the run as %s", async (reason, result, message) => {
  const { app, service } = await appWithService();
  app.server.reply({ text: "雨一直下", cut: "hang" });
  const run = app.state.sendPrompt("写吧");
  await app.until(() => app.reply.content !== "");
  service.stop(reason);
  await run;
  expect(service.told.at(-1)).toBe(result);
  expect(app.state.lastError !== null).toBe(message !== undefined);
  const { reply } = await app.restart();
  expect([reply.content, reply.status, reply.error?.message]).toEqual([
    "雨一直下",
    "cancelled",
    message,
  ]);
});

test("a library's run that the system ends keeps its proposal and its text", async () => {
  const service = new NativeService();
  const { app, entry } = await startLibraryApp({
    device: (platform) => ({ ...platform, backgroundExecution: service }),
  });
  app.server.reply(...appendToEntry("又一句"), { text: "写到一半", cut: "hang" });
  const run = app.state.sendLibraryPrompt("补一句", { approvalMode: "request-approval" });
  await app.until(() => openLibraryOf(app).conversation.messages.at(-1)?.content);
  service.stop("timeout");
  await run;
  expect(service.told.at(-1)).toBe("failed");
  expect(app.state).toMatchObject({ activeRunId: null, libraryRunId: null });
  expect(await storedLibrary(app, entry)).toMatchObject({
    conversation: { messages: [{}, { content: "写到一半", error: { message: INTERRUPTED } }] },
    proposals: [{ status: "pending" }],
  });
});

test("a finished run is no interruption when the service cannot be told of it", async () => {
  const { app, service } = await appWithService();
  service.failing = "finish";
  app.server.reply("好。");
  await app.state.sendPrompt("写吧");
  expect(app.state).toMatchObject({ activeRunId: null, lastError: null });
});
