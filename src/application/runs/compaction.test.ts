import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AgentApp, startAgentApp } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";

const LONG_REPLY = { text: `旧回复${"雨".repeat(24_000)}`, chunkSize: 8000 };

// Every summary request logs a diagnostic.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** Its next run starts above 80% of what the model's window leaves for a conversation. */
async function appWithLongChat(): Promise<AgentApp> {
  const app = await startAgentApp({ model: { contextWindow: 80_000, maxTokens: 8000 } });
  app.server.reply(LONG_REPLY, LONG_REPLY);
  doneValue(await app.state.sendPrompt("主角不能死"));
  doneValue(await app.state.sendPrompt("再写一段"));
  return app;
}

const lastRequest = (app: AgentApp) => JSON.stringify(app.server.requests.at(-1)?.body?.messages);

test("a checkpoint is saved before the run's first request, and used after a restart", async () => {
  const app = await appWithLongChat();
  const killedAtRequest = new Promise<AgentApp>((resolve) => {
    // The conversation takes two summary requests.
    app.server.reply("前一半", "用户要求主角活着。", () => {
      resolve(app.restart());
      return "好的";
    });
  });
  doneValue(await app.state.sendPrompt("继续"));
  expect(lastRequest(app)).toContain("用户要求主角活着。");

  const restarted = await killedAtRequest;
  expect(restarted.reply.contextCompactions).toMatchObject([{ status: "completed" }]);
  app.server.reply("好的");
  doneValue(await restarted.state.sendPrompt("接着写"));
  expect(app.server.requests).toHaveLength(6);
  expect(lastRequest(app)).toContain("用户要求主角活着。");
  expect(lastRequest(app)).not.toContain("主角不能死");
});

test("after a failed summary the reply still comes, from the whole conversation", async () => {
  const app = await appWithLongChat();
  app.server.reply({ text: "半份", cut: "drop" }, "好的");
  doneValue(await app.state.sendPrompt("继续"));
  expect(app.reply).toMatchObject({
    content: "好的",
    contextCompactions: [
      { errorMessage: expect.stringMatching(/^摘要请求失败或流式连接中断。.*更换摘要模型/) },
    ],
  });
  expect(lastRequest(app)).toContain("主角不能死");
});

test("a stop during the summary hangs up, and the next prompt still has the conversation", async () => {
  const app = await appWithLongChat();
  app.server.reply(() => {
    app.state.stopRun();
    return { silent: true };
  });
  doneValue(await app.state.sendPrompt("继续"));
  await app.server.requests.at(-1)?.closed;
  expect(app.reply).toMatchObject({
    status: "cancelled",
    contextCompactions: [{ status: "failed" }],
  });
  expect((await app.restart()).reply).toEqual(app.reply);

  app.server.reply("前一半", "用户要求主角活着。", "好的");
  doneValue(await app.state.sendPrompt("继续"));
  expect(JSON.stringify(app.server.requests[3]?.body)).toContain("主角不能死");
  expect(app.reply).toMatchObject({ status: "complete", content: "好的" });
});

test("long interrupted prompts leave room for the next ones, also in a small window", async () => {
  const model = { contextWindow: 32_000, maxTokens: 8000 };
  const app = await startAgentApp({ work: "long", model });
  app.server.reply({ status: 401 }, { status: 401 }, "好的");
  for (const fact of ["主角不能死", "反派叫沈砚"]) {
    doneValue(await app.state.sendPrompt(`${fact}${"雨".repeat(6000)}`));
    expect(app.reply.error?.code).toBe("authentication");
  }
  doneValue(await app.state.sendPrompt("继续"));
  expect(app.reply.content).toBe("好的");
  expect(lastRequest(app)).toMatch(/主角不能死.*反派叫沈砚/);
});
