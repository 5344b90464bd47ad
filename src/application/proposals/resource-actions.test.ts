import { expect, test } from "vitest";
import { startAgentApp } from "../../../tests/support/apps/agent";

test("loads share one read, and only the newest request is shown", async () => {
  const app = await startAgentApp();
  const story = app.open.projectId;
  await app.state.createWorkspace({ workspaceType: "long", title: "灯塔" });
  const { loadAgentResourceState: load } = app.state;
  const overtaken = load(story);
  const newest = load(app.open.projectId);
  expect(load(app.open.projectId)).toBe(newest);
  expect([(await overtaken).status, (await newest).status]).toEqual(["busy", "done"]);
  expect(app.state.agentResourceState).toMatchObject({
    projectId: app.open.projectId,
    phase: "ready",
  });
});

test("a save needs the shown revision, and a load during it gets its result", async () => {
  const app = await startAgentApp();
  const { projectId } = app.open;
  const { loadAgentResourceState: load, saveAgentResourceBindings: save } = app.state;
  await load(projectId);
  const expectedRevision = app.state.agentResourceState.bindings?.revision ?? 0;
  const request = { projectId, expectedRevision, bindings: [] };
  expect(await save({ ...request, expectedRevision: 99 })).toMatchObject({
    error: { message: "资源绑定已经更新，请重新检查后再保存。" },
  });
  const outcomes = await Promise.all([save(request), save(request), load(projectId)]);
  expect(outcomes.map(({ status }) => status)).toEqual(["done", "busy", "done"]);
  expect(app.state).toMatchObject({ lastError: null, agentResourceState: { phase: "ready" } });
});
