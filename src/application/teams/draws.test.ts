/*
 * Plays draws, where one task runs once for each variant and the author or an evaluator picks one
 * of the results. The model is scripted: withEvaluator splits its requests between the candidates
 * and a queue of evaluator replies. For a manual choice the test leaves the delegate promise
 * pending, answers the question in the app's state with choose, and awaits the result after that;
 * the other way round it would never end. The recorded phases show which way a draw went.
 */
import { expect, test } from "vitest";
import { pendingAgentQuestionForProject } from "@/domain/agent/questions/state";
import { type AgentApp, toolCall } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import {
  type ChildModel,
  type ChildReply,
  delegate,
  member,
  replyEvents,
  startTeamApp,
} from "../../../tests/support/apps/team";
import { required } from "../../../tests/support/required";

/**
 * The middle variant fails, so candidates 1 and 3 remain, and the gap shows that numbers aren't
 * reassigned.
 */
const TASK = { subagent_id: "namer", task: "起名", draw_variants: ["冷", "坏", "暖"] };

function startDrawApp(selection: "manual" | "auto"): Promise<AgentApp> {
  const draw = { enabled: true, countMode: "auto", selection };
  return startTeamApp([member("namer", { agentMode: "pure-bare", draw })], { parallel: true });
}

/** A candidate whose variant is "坏" fails. */
const candidates: ChildModel = ({ task }) =>
  task.endsWith("坏") ? { status: 400 } : `${task.at(-1)}的名字`;

/**
 * Takes the evaluator's replies off the array passed in, so its order is the script; seen collects
 * the last message of each evaluator request.
 */
function withEvaluator(replies: ChildReply[], seen: string[] = []): ChildModel {
  return (request) => {
    if (!request.isEvaluator) return candidates(request);
    seen.push(request.last);
    return replies.shift() ?? "多余";
  };
}

async function pendingQuestion(app: AgentApp) {
  const pending = () =>
    pendingAgentQuestionForProject(app.state.agentQuestionState, app.open.projectId);
  await app.until(pending);
  return required(pending()).question;
}

/**
 * Returns the question as it stood before the answer, for checks on its options and on the reason
 * for a fallback.
 */
async function choose(app: AgentApp, label: string, text: string | null = null) {
  const question = await pendingQuestion(app);
  const { id: questionId, options } = required(question.questions[0]);
  const optionId = required(options.find((option) => option.label === label)).id;
  const selections = [{ questionId, optionId: null, optionIds: [optionId], text }];
  doneValue(await app.state.submitAgentQuestionAnswer({ questionSetId: question.id, selections }));
  return question;
}

const phases = (app: AgentApp) => replyEvents(app, "subagent-draw").map(({ phase }) => phase);
/**
 * The spaces around the reason must be gone in the result and in the summary.
 */
const select = (candidate: number) =>
  toolCall("select_candidate", { candidate, reason: " 更贴切 " });

test("the author chooses among the candidates that succeeded, with a note", async () => {
  const app = await startDrawApp("manual");
  const result = delegate(app, [TASK], candidates);
  const { questions } = await choose(app, "候选 3", "再短些");
  expect(questions[0]?.options.map(({ label }) => label)).toEqual(["候选 1", "候选 3", "都不采用"]);
  expect(await result).toBe(
    "【抽卡结果】共 3 份（成功 2 份），用户选择第 3 份（侧重：暖）。\n用户附言：再短些\n\n暖的名字",
  );
  expect(phases(app)).toEqual(["selecting", "selected"]);
});

test("two draws ask one after the other, and a rejection skips what waits for it", async () => {
  const app = await startDrawApp("manual");
  const last = { subagent_id: "namer", task: "合并", depends_on: ["t1", "t2"] };
  const result = delegate(app, [TASK, TASK, last], candidates);
  // Waits until both draws are selecting; only then does a single queued question prove that the
  // second one waits its turn.
  await app.until(() => app.state.activeRunId && phases(app).length === 2);
  await pendingQuestion(app);
  expect(app.state.agentQuestionState.orderedQuestionIds).toHaveLength(1);
  await choose(app, "都不采用", "太俗");
  // The second draw's question opens after the first is settled. A rejection and a cancellation
  // both count as failures, so the task that needs t1 and t2 is skipped.
  doneValue(await app.state.cancelAgentQuestionRequest((await pendingQuestion(app)).id));
  expect(await result).toContain("完成 0 个，失败 2 个，中止 0 个，跳过 1 个");
  expect(await result).toContain(
    "用户没有采用这次抽卡的 2 份候选（侧重依次为：1 冷；3 暖），本任务未完成。\n用户附言：太俗",
  );
  expect(await result).toContain("抽卡选择失败：用户取消了抽卡选择。");
});

test.each<[string, ChildReply[], RegExp]>([
  ["a failed candidate's number", [select(2), select(3)], /^候选编号必须是 1、3 之一。$/],
  ["a reply in words", ["第三份好", select(3)], /^你还没有调用 select_candidate/],
  ["an empty reply", ["", select(3)], /^上一条回复是空的/],
])("the evaluator chooses after %s, and is asked no more", async (_, replies, correction) => {
  const app = await startDrawApp("auto");
  const seen: string[] = [];
  expect(await delegate(app, [TASK], withEvaluator(replies, seen))).toBe(
    "【抽卡结果】共 3 份（成功 2 份），评估助手选择第 3 份（侧重：暖）。\n理由：更贴切\n\n暖的名字",
  );
  // A valid choice ends the evaluator at once: a further request would add a third entry here.
  expect(seen).toEqual([
    expect.stringContaining("【候选 1｜侧重：冷】\n冷的名字\n\n【候选 3｜侧重：暖】"),
    expect.stringMatching(correction),
  ]);
  expect(replyEvents(app, "subagent").slice(-2)).toMatchObject([
    { name: "评估助手", activity: { type: "tool-end", resultSummary: "已记录：选择候选 3。" } },
    { activity: { status: "completed", summary: "选择候选 3。理由：更贴切" } },
  ]);
});

// Words alone are corrected once, so two such replies use up the evaluator; a request refused with
// 401 ends it at the first.
test.each<[ChildReply[], string]>([
  [["都好", "都好"], "评估助手结束时没有调用 select_candidate。"],
  [[{ status: 401 }], "子智能体执行失败：认证失败，请检查该模型的 API Key。"],
])("an evaluator that never chooses leaves it to the author (%#)", async (replies, reason) => {
  const app = await startDrawApp("auto");
  const result = delegate(app, [TASK], withEvaluator(replies));
  const { draw } = await choose(app, "候选 1");
  expect(draw?.fallbackReason).toBe(`评估助手没有完成选择，已改为手动选择：${reason}`);
  expect(await result).toContain("用户选择第 1 份");
  expect(phases(app)).toEqual(["evaluating", "selecting", "selected"]);
});

test.each([
  [["坏", "暖"], /^【抽卡结果】共 2 份，只有第 2 份（侧重：暖）成功，已直接采用。\n\n暖的名字$/],
  [["坏", "坏"], /^抽卡 2 份全部失败：子智能体执行失败：模型服务拒绝了请求/],
])("nobody is asked when there is no choice (%j)", async (draw_variants, expected) => {
  // Nothing answers a question in this test, so asking one would leave delegate pending.
  const app = await startDrawApp("manual");
  expect(await delegate(app, [{ ...TASK, draw_variants }], candidates)).toMatch(expected);
  expect(phases(app)).toHaveLength(1);
});

test("five draws of ten share ten slots and all end", async () => {
  const app = await startDrawApp("auto");
  const tasks = Array(5).fill({ ...TASK, draw_variants: [..."0123456789"] });
  const result = await delegate(app, tasks, ({ isEvaluator }) =>
    isEvaluator ? select(7) : "名字",
  );
  expect(result).toContain("完成 5 个");
  let running = 0;
  const counts = replyEvents(app, "subagent").map(({ activity: { type } }) => {
    // A start adds 1, a completion takes 1 away and other events add 0. A peak of exactly 10 shows
    // that the limit holds over all draws, evaluators included, and is used in full.
    running += Number(type === "started") - Number(type === "completed");
    return running;
  });
  expect(Math.max(...counts)).toBe(10);
});

test("a stop while the author is asked closes the question, and the next run knows the candidates", async () => {
  const app = await startDrawApp("manual");
  const result = delegate(app, [TASK, TASK], candidates);
  await pendingQuestion(app);
  app.state.stopRun();
  await result;
  expect(app.reply.status).toBe("cancelled");
  expect(pendingAgentQuestionForProject(app.state.agentQuestionState, app.open.projectId)).toBe(
    null,
  );
  doneValue(await app.state.sendPrompt("继续"));
  const asked = JSON.stringify(app.server.requests);
  // In the JSON text line breaks are escaped, so .* can run across a whole message and on to the
  // next candidate.
  expect(asked).toMatch(/候选 1，用户还没有选择.*冷的名字.*候选 3，.*暖的名字/);
});

test.each([
  ["failed", { status: 401 }],
  ["ended with a question", "要我写进正文吗？"],
] as const)("after a run that %s, the next has the chosen draft and the note", async (_, end) => {
  const app = await startDrawApp("manual");
  const result = delegate(app, [TASK], candidates, "request-approval", end);
  await choose(app, "候选 3", "再短些");
  await result;
  // Sends a prompt and returns the last message of the newest request. The draft comes with the
  // first prompt after the run and not with the second.
  const nextPrompt = async () => {
    doneValue(await app.state.sendPrompt("好，写进去"));
    return String(app.server.requests.at(-1)?.body?.messages.at(-1)?.content);
  };
  expect(await nextPrompt()).toMatch(/不要重新委派.*\n【namer】.*用户附言：再短些\n暖的名字\n/);
  expect(await nextPrompt()).not.toContain("的名字");
});
