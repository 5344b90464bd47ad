import { expect, test } from "vitest";
import type { SubagentDraftRequest } from "@/domain/teams/authoring";
import {
  type AgentAppOptions,
  latch,
  startAgentApp,
  toolCall,
} from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import { modelConfig } from "../../../tests/support/models/configs";
import type { ScriptedReply } from "../../../tests/support/models/server";
import { required } from "../../../tests/support/required";
import { STYLE_SKILLS } from "../../../tests/support/storage/libraries";

const LONG_SKILL = `${"长".repeat(19_999)}😀尾`;
const handIn = (name: string) =>
  toolCall("write_subagent_draft", { name, description: "改对话时", system_prompt: " 你是…… " });

async function appWithSkills(options: AgentAppOptions = {}) {
  const app = await startAgentApp({ work: null, ...options });
  doneValue(await app.state.createCatalogLibrary(STYLE_SKILLS));
  const library = () => required(app.state.catalogLibraries?.skills[0]);
  const libraryId = library().id;
  for (const [title, content] of Object.entries({ 对话: "少用副词。", 长文: LONG_SKILL })) {
    const entry = { domain: "skill", libraryId, title, stageId: "draft", content } as const;
    doneValue(await app.state.createCatalogEntry(entry));
  }
  const skills = library().entries.map(({ id }) => ({ libraryId, entryId: id }));
  const progress: string[] = [];
  const generate = (changes: Partial<SubagentDraftRequest> = {}) =>
    app.state.generateAgentTeamDraft(
      { teamId: "default-long", modelId: "test-model", outputMode: "handoff", skills, ...changes },
      (text) => progress.push(text),
    );
  return { app, progress, generate, ids: skills.map(({ entryId }) => `${libraryId}:${entryId}`) };
}

test("a member is drafted from two skills; the last draft counts, and only usage is stored", async () => {
  const { app, progress, generate, ids } = await appWithSkills();
  const reads = [...ids, "x"].map((skill_id) => ({
    name: "read_authoring_skill",
    arguments: { skill_id },
  }));
  // The draft is there, so the reply after it may fail.
  const drafts = [handIn("初稿"), handIn(" 对话师 "), handIn(" ")];
  app.server.reply({ toolCalls: reads }, ...drafts, { status: 401 });

  expect(doneValue(await generate())).toEqual({
    name: "对话师",
    description: "改对话时",
    systemPrompt: "你是……",
  });
  const [short, long, missing] = app.toolResults();
  expect(short).toMatch(/^【技能：文风 · 对话】\n\n.*少用副词。/s);
  expect(long?.split("】\n\n")[1]?.length).toBeLessThanOrEqual(20_000);
  expect(long?.isWellFormed()).toBe(true);
  expect(missing).toBe(`未找到技能：x\n可用：${ids.join(", ")}`);
  const system = app.server.requests.at(-1)?.body?.messages[0]?.content;
  expect(system).toContain("【目标主智能体】长篇创作（long）\n【用户确认的产出方式】只交回结论");
  expect(system).toContain(`2. id=${ids[1]} · 文风 · 长文`);
  expect([...new Set(progress)]).toEqual([
    "正在读取已选技能正文…",
    "正在根据技能生成子智能体草稿…",
    "正在调用 read_authoring_skill…",
    "正在调用 write_subagent_draft…",
  ]);
  expect(app.state).toMatchObject({ activeRunId: null, agentTeamAuthoringRunId: null });
  await app.state.loadModelUsage("all");
  const modules = app.state.modelUsageDashboard?.recent.map(({ module }) => module);
  expect(modules).toEqual(Array(5).fill("team-draft"));
});

test("a local model drafts without a key; another one is refused before any request", async () => {
  const { app, generate } = await appWithSkills();
  const { baseUrl } = app.server;
  doneValue(await app.state.saveModel(modelConfig("local", { baseUrl, provider: "ollama" }), ""));
  app.server.reply(handIn("本地"), "好了。");
  expect(doneValue(await generate({ modelId: "local" }))?.name).toBe("本地");

  app.disk.secrets.clear();
  expect(await generate()).toMatchObject({ error: { message: "所选模型尚未配置 API Key。" } });
  expect(app.server.requests).toHaveLength(2);
});

test.each<[string | RegExp, Partial<SubagentDraftRequest>, ScriptedReply[]]>([
  ["团队或模型已不存在，请刷新后重试。", { modelId: "gone" }, []],
  ["请选择 1 到 4 项技能。", { skills: [] }, []],
  ["生成已结束，但未收到子智能体草稿。请重试。", {}, ["我想好了。"]],
  [/API Key/, {}, [{ status: 401 }]],
])("fails with %s", async (message, request, replies) => {
  const { app, generate } = await appWithSkills();
  app.server.reply(...replies);
  expect((await generate(request)).status).toBe("failed");
  expect(app.state.lastError?.message).toMatch(message);
  expect(app.state.activeRunId).toBeNull();
});

test("a stop ends the run at once, closes its request and is no error", async () => {
  const { app, generate, progress } = await appWithSkills();
  const asked = latch();
  app.server.reply(() => {
    asked.open();
    return { ...handIn("太迟"), cut: "hang" };
  });
  const first = generate();
  await asked.opened;
  expect(await generate()).toEqual({ status: "busy" });
  app.state.stopRun();
  expect(doneValue(await first)).toBeNull();
  expect(app.state).toMatchObject({ activeRunId: null, lastError: null });
  await required(app.server.requests.at(-1)).closed;
  expect(progress).toHaveLength(2);

  app.server.reply(handIn("再来"), "好了。");
  expect(doneValue(await generate())?.name).toBe("再来");
});
