/*
 * Drives the switch between normal and team mode through a started app: when it is refused, what a
 * failed save leaves behind, and which member settings stop a prompt before the server gets a
 * request. Each case starts its own app, and disk failures come from a hook that is given the name
 * of the file method about to run.
 */
import { expect, test } from "vitest";
import { failDisk, hookedFiles, startAgentApp } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import { member, startTeamApp } from "../../../tests/support/apps/team";

test("team mode needs an enabled team with an enabled member; normal mode needs nothing", async () => {
  const app = await startAgentApp();
  doneValue(await app.state.selectAgentTeamMode("normal"));
  // Not awaited yet: the load below has to meet this change while it is still running to be told
  // "busy".
  const enabling = app.state.changeAgentTeam({
    type: "enable",
    teamId: "default-short",
    enabled: true,
  });
  expect(await app.state.loadAgentTeams()).toEqual({ status: "busy" });
  doneValue(await enabling);
  // The team is enabled by now, yet it has no usable member, so the answer is "failed" with a
  // reason and no longer "busy".
  expect((await app.state.selectAgentTeamMode("team")).status).toBe("failed");
  expect(app.state.lastError?.message).toMatch(/^当前智能体没有已启用且含可用成员的团队/);
});

test("a mode that can't be saved is taken back; team and mode are there after a restart", async () => {
  const { hooks, device } = hookedFiles();
  const app = await startTeamApp([member("writer")], { device });
  // For other methods the expression is just false, so reads go on working.
  hooks.before = (method) => method === "writeText" && failDisk();
  expect((await app.state.selectAgentTeamMode("normal")).status).toBe("failed");
  expect(app.state.conversation.agentTeamMode).toBe("team");
  expect(app.state.isSwitchingWorkspace).toBe(false);

  hooks.before = () => {};
  const next = await app.restart();
  doneValue(await next.state.loadAgentTeams());
  expect(next.state.conversation.agentTeamMode).toBe("team");
  expect(next.state.agentTeamCatalog).toEqual(app.state.agentTeamCatalog);
});

const own = (changes: object) => ({ modelMode: "custom", modelId: "test-model", ...changes });
const gone = own({ modelId: "gone", thinkingLevel: "high" });
const judgedBy = (evaluator: object) => ({ enabled: true, selection: "auto", evaluator });

test.each([
  ["「writer」所选的模型已删除或停用", gone],
  ["「writer」的思考等级不受所选模型支持", own({ thinkingLevel: "unheard" })],
  ["「writer」的温度不受所选模型支持", own({ thinkingLevel: "off", temperature: 1.99 })],
  ["「writer」的评估助手所选的模型已删除或停用", { agentMode: "pure-bare", draw: judgedBy(gone) }],
])("a prompt in team mode fails before any request: %s", async (message, fields) => {
  const app = await startTeamApp([member("writer", fields)]);
  await app.state.sendPrompt("写吧");
  expect(app.state.lastError?.message).toBe(
    `团队成员${message}。请在「智能体团队」中打开这位成员，重新选择，或停用这位成员。`,
  );
  // An empty list shows that the members were checked before the first request went out.
  expect(app.server.requests).toEqual([]);
});

test("the models of a disabled member and of an unused evaluator are not checked", async () => {
  const idle = member("idle", { ...gone, enabled: false });
  // The same evaluator settings stopped the prompt above, where the member also had the agent mode
  // "pure-bare".
  const app = await startTeamApp([idle, member("writer", { draw: judgedBy(gone) })]);
  app.server.reply("好。");
  doneValue(await app.state.sendPrompt("写吧"));
  expect(app.reply.content).toBe("好。");
});
