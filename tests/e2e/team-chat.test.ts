/*
 * Follows a team of agents from its creation in the settings through three finished runs and one
 * that a reload cuts off. One scripted server plays both the main agent and its children:
 * serveTeam tells them apart by their tools and hands out one list of tasks per prompt, so prompts
 * and lists must keep the same order. Gates hold single children back, which lets the test look at
 * a run while it is still going. The token totals at the end depend on which children succeeded
 * before.
 */
import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { type ChildModel, childRequest } from "../support/apps/team";
import { expectAccessible } from "../support/browser/accessibility";
import { button, expectToast, field, radio, tab, toggle } from "../support/browser/author";
import {
  messageList,
  promptField,
  sendPrompt,
  startChat,
  waitForRunEnd,
} from "../support/browser/chat";
import { fillDisk } from "../support/browser/page-disk";
import { browserForTests } from "../support/browser/pages";
import type { ModelServer, ScriptedReply } from "../support/models/server";

const browser = browserForTests();

const shown = (page: Page, text: string | RegExp) =>
  page.getByText(text, { exact: true }).first().waitFor();
const modeButton = (page: Page, mode: string) => button(page, `选择智能体运行模式，当前为${mode}`);
const openLastProcess = (page: Page) =>
  button(page, /展开运行过程$/)
    .last()
    .click();

/**
 * Positions in the team, in the order in which makeTeam adds the members. If that order changes,
 * tasks go to the wrong member.
 */
const [WRITER, NAMER, TITLER] = [0, 1, 2];

async function makeTeam(page: Page): Promise<void> {
  await button(page, "打开导航").click();
  await button(page, /^智能体团队/).click();
  await button(page, "配置短篇智能体团队").click();
  await toggle(page, "并行运行子智能体").click();
  // The first member has no selection and so doesn't draw. Of the other two, one leaves the choice
  // to the author and one to an evaluator.
  for (const [name, selection] of [["写手"], ["起名", "手动"], ["标题", "自动"]] as const) {
    await button(page, "添加子智能体").click();
    await field(page, "成员名称").fill(name);
    await field(page, "调用说明").fill(`需要${name}时`);
    await field(page, "成员系统提示词").fill(`你是${name}。`);
    if (selection) {
      // Chosen before the draw switch, which is usable only in a pure mode.
      await radio(page, "子智能体运行模式：纯净·无工具").click();
      await toggle(page, "抽卡模式").click();
      // With an automatic count the task decides: five variants give five draws, three give three.
      await radio(page, "抽卡次数：自动（按需）").click();
      await radio(page, `选择方式：${selection}`).click();
    }
    await button(page, "保存成员").click();
    // The edit button shows that the member is in the list before the next one is added.
    await button(page, `编辑${name}`).waitFor();
  }
  await button(page, "返回团队列表").click();
  await toggle(page, "短篇智能体团队启用状态").click();
  await expectToast(page, "成功：团队已启用。");
  await page.goto(inject("app"));
}

interface Task {
  /** The member's position in the team. */
  readonly to: number;
  readonly task: string;
  readonly depends_on?: readonly string[];
  readonly draw_variants?: readonly string[];
}

/** A main agent that hands the next list of tasks to its team for each prompt. */
function serveTeam(server: ModelServer, calls: (readonly Task[])[], childModel: ChildModel) {
  const results: string[] = [];
  const reply: ScriptedReply = (raw) => {
    // A scripted reply serves one request, so it registers itself again first. Children run in
    // parallel, and the next request may come while this one is still held.
    server.reply(reply);
    const request = childRequest(raw);
    // Only the main agent is offered this tool, so a request without it comes from a child or an
    // evaluator.
    if (!request.toolNames.includes("spawn_subagent")) return childModel(request);
    // Pushing returns the new length, so the answer to the first result reads 办完 1, to the second
    // 办完 2.
    if (raw.body?.messages?.at(-1)?.role === "tool") return `办完 ${results.push(request.last)}。`;
    // The ids are made by the app, so they are read from the tool's description. The set drops
    // repeats but keeps the order of first mention, which must be the order of the team.
    const ids = [...new Set(JSON.stringify(raw.body?.tools).match(/member-[\w-]+/g))];
    const tasks = calls.shift()?.map(({ to, ...task }) => ({ ...task, subagent_id: ids[to] }));
    return { toolCalls: [{ name: "spawn_subagent", arguments: { tasks } }], chunkSize: 500 };
  };
  server.reply(reply);
  return results;
}

function gate() {
  let open = () => {};
  // The promise runs its function at once, so the real resolver is in place before it is returned.
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { open, opened };
}

test("a team made in the settings runs a plan and draws, and its tokens are counted", async () => {
  const { page, server } = await startChat(await browser.newDevice({ width: 360, height: 740 }));
  await modeButton(page, "普通模式").click();
  // No team is enabled yet, so the mode can be seen but not chosen.
  expect(await radio(page, /^团队模式，当前没有可用团队/).isDisabled()).toBe(true);
  await page.keyboard.press("Escape");
  await makeTeam(page);
  await modeButton(page, "普通模式").click();
  await expectAccessible(page);
  await radio(page, /^团队模式，允许/).click();
  await modeButton(page, "团队模式").waitFor();
  await promptField(page).click(); // waits for the sheet to go
  await promptField(page).pressSequentially("请 #");
  await button(page, "指派成员：写手").click();
  expect(await promptField(page).inputValue()).toBe("请 #写手 ");

  const [outline, research] = [gate(), gate()];
  const usage = { input: 1000, output: 200 };
  const thinking = "先想想雨从哪里下起。".repeat(6);
  // Tasks are numbered by position. The first two start and the others wait, hence two running and
  // two queued. The second then fails, so t4, which needs it, is skipped, while t3 needs just t1
  // and completes.
  const plan = [
    { to: WRITER, task: "列提纲" },
    { to: WRITER, task: "查资料" },
    { to: WRITER, task: "写开头", depends_on: ["t1"] },
    { to: WRITER, task: "写考据", depends_on: ["t1", "t2"] },
  ];
  const names = { to: NAMER, task: "给主角起名", draw_variants: ["冷", "坏", "暖", "古", "洋"] };
  const titles = { to: TITLER, task: "拟一个标题", draw_variants: ["短", "坏", "长"] };
  // One list for each prompt in the order sent. The last repeats the names for the run that is
  // interrupted.
  const results = serveTeam(
    server,
    [plan, [names], [titles], [names]],
    async ({ task, isEvaluator }) => {
      const choice = { name: "select_candidate", arguments: { candidate: 3, reason: "更贴切" } };
      if (isEvaluator) return { toolCalls: [choice], usage };
      if (task === "查资料") await research.opened;
      // A variant ends the task text of its child, so 坏 marks the draw that must fail, just as 查资料
      // fails in the plan.
      if (/(查资料|坏)$/.test(task)) return { status: 400 };
      if (task !== "列提纲") return { text: `**${task.at(-1)}**的结果`, usage };
      // One character every 80 ms makes the 63 characters of thinking last about five seconds,
      // time enough to open them while they arrive.
      const slowly = { chunkSize: 1, chunkDelayMs: 80, holdUntil: outline.opened };
      return { thinking: `${thinking}想好了`, text: "提纲如下", usage, ...slowly };
    },
  );

  // A plan. Thinking that is opened stays open while more of it arrives.
  await sendPrompt(page, "分头写");
  await shown(page, "4 个子任务 · 2 个运行中 · 2 个排队");
  await button(page, "t4 写手 · 排队中，等待 t1、t2，展开子智能体详情").waitFor();
  await button(page, /^t1 写手 · 子智能体执行中/).click();
  const details = page.getByRole("group", { name: "子智能体执行过程" });
  await details.getByRole("button", { name: /展开处理步骤$/ }).click();
  await details.getByRole("button", { name: /^思考.*，展开$/ }).click();
  await shown(page, `${thinking}想好了`);
  await expectAccessible(page);
  // Opened first, so that t2 fails while t1 is still held.
  research.open();
  await button(page, /^t2 写手 · 失败/).waitFor();
  outline.open();
  await shown(page, "办完 1。");
  await waitForRunEnd(page);
  await openLastProcess(page);
  await shown(page, "4 个子任务 · 4 个已结束");
  await button(page, /^t3 写手 · 已完成/).waitFor();
  await button(page, /^t4 写手 · 已跳过/).click();
  await shown(page, "结束说明");
  await shown(page, "0 个工具 · 1,200 tokens");
  await button(page, /收起运行过程$/).click();

  // The author chooses. An answer that can't be stored loses neither the choice nor the note.
  await sendPrompt(page, "起个名");
  await shown(page, "起名 · 4 份候选");
  // The failed draw gets no tab, but the others keep their numbers: 暖 stays candidate 3 among the
  // four.
  expect(await tab(page, /^候选 2/).count()).toBe(0);
  await tab(page, /^候选 3，侧重：暖/).click();
  await shown(page, "暖的结果");
  await field(page, "给主智能体的附言").fill(" 更冷一点 ");
  await expectAccessible(page);
  const freeDisk = await fillDisk(page);
  await button(page, "采用候选 3").click();
  await expectToast(page, /^错误/);
  await freeDisk();
  await button(page, "采用候选 3").click();
  await shown(page, "办完 2。");
  await waitForRunEnd(page);
  // The note arrives without the spaces around it, and before the chosen text.
  expect(results[1]).toContain("用户附言：更冷一点\n\n**暖**的结果");
  await openLastProcess(page);
  await button(page, /起名 · 抽卡×5 · 已采用候选 3，展开抽卡详情$/).click();
  await shown(page, "你选择了候选 3");
  await shown(page, "附言：更冷一点");
  await button(page, /^候选 2 起名 · 失败/).waitFor();
  await button(page, /^候选 3 起名 · 已完成，已采用/).waitFor();
  expect(await messageList(page).getByText("已采用", { exact: true }).count()).toBe(1);
  await expectAccessible(page);
  await button(page, /收起运行过程$/).click();

  // The evaluator chooses; the cards are read from the disk.
  await sendPrompt(page, "拟标题");
  await shown(page, "办完 3。");
  await waitForRunEnd(page);
  await page.reload();
  await shown(page, "办完 3。");
  await openLastProcess(page);
  await button(page, /标题 · 抽卡×3 · 已采用候选 3/).click();
  await shown(page, "评估助手选择了候选 3");
  await shown(page, "更贴切");
  // The failed draw counts as finished but adds no tokens: two good draws and the evaluator, at
  // 1,200 each, make 3,600.
  await shown(page, /3\/3 份完成 · 3,600 tokens$/);

  // Nine children with 1,200 tokens each, and six turns of the main agent with 15.
  await page.goto(`${inject("app")}/settings/usage`);
  // The nine are two from the plan, four from the names and three from the titles: 9 × 1,200 + 6 ×
  // 15 = 10,890.
  await page.getByRole("group", { name: /^总 Token，10,890，/ }).waitFor();

  // A choice after a restart can't reach its run: the author is told, and keeps what was chosen.
  await page.goto(inject("app"));
  await sendPrompt(page, "再起一个");
  await shown(page, "起名 · 4 份候选");
  await page.reload();
  await field(page, "给主智能体的附言").fill("要暖的");
  await button(page, "采用候选 1").click();
  await expectToast(page, /运行已中断，智能体没有收到回答。/);
  // The chosen text and the note move into the prompt field, from where the author can send them.
  expect(await promptField(page).inputValue()).toBe("采用这份结果：\n**冷**的结果\n要暖的");

  await page.goto(`${inject("app")}/settings/agent-teams`);
  // Without an enabled team the chat must fall back to the normal mode.
  await toggle(page, "短篇智能体团队启用状态").click();
  await expectToast(page, /^成功/);
  await page.goto(inject("app"));
  await shown(page, "办完 3。");
  await modeButton(page, "普通模式").waitFor();
}, 180_000);
