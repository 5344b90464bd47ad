/*
 * Turns hand-made events of one tool call into cards and checks the order, status and text of what
 * comes out. The helpers at the top build events that share the call id "call", and `delegation`
 * passes them through `groupSubagentEvents` and `buildDelegation` as one step. `runs` and `draws`
 * then pick one kind of entry from the result. The tests go from plan order and refused calls to
 * rows, usage and draws, and some compare two builds to see which cards count as unchanged.
 */
import { expect, test } from "vitest";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import type { EventOf, ProcessEvent } from "@/ui/messages/process/events";
import { groupSubagentEvents } from "@/ui/messages/process/subagent-runs";
import { type ProcessTool, runningTool } from "@/ui/messages/process/tools";
import { drawCandidateAdopted, drawGroupRuns, isSameDrawGroup } from "@/ui/teams/draws/group";
import { drawSelectionTitle, drawStatusLabel } from "@/ui/teams/draws/labels";
import { at } from "../../../../tests/support/agent/process-events";
import { required } from "../../../../tests/support/required";
import { subagentProcessingItems } from "./child-items";
import {
  isSameChildRun,
  type ParentStatus,
  subagentAssignedTask,
  subagentSummary,
  subagentUsage,
} from "./child-run";
import { buildDelegation } from "./delegation";

type ChildEvent = EventOf<"subagent">;

const CALL = { parentToolCallId: "call", memberId: "m", name: "写手" };
const STARTED = { type: "started", task: "写" } as const;
const ended = (status: "completed" | "failed" | "cancelled" | "skipped") =>
  ({ type: "completed", status, summary: "" }) as const;
/**
 * Index 2 becomes key t3 and depends on t2 and t1, in that reversed order, so a test can see that
 * waiting keys follow `dependsOn` and not the plan.
 */
const place = (index: number) => ({
  index,
  key: `t${index + 1}`,
  dependsOn: index === 2 ? ["t2", "t1"] : [],
});
/**
 * The tasks are listed as 2, 0, 1, so cards in the order 0, 1, 2 can only come from sorting by
 * index.
 */
const PLAN: ProcessEvent = {
  ...at(0),
  type: "subagent-plan",
  parentToolCallId: "call",
  tasks: [2, 0, 1].map((index) => ({ ...place(index), memberId: "m", name: "写手", task: "写" })),
};

/**
 * `more` is spread last and so can replace the time, the member name or even the child id given
 * before it.
 */
function child(childId: string, activity: SubagentActivity, more = {}): ChildEvent {
  return { ...at(1), ...CALL, type: "subagent", childId, activity, ...more };
}
const task = (index: number, activity: SubagentActivity) =>
  child(`c${index}`, activity, { batchTask: place(index) });
const candidate = (index: number, activity: SubagentActivity, more = {}) =>
  child(`d${index}`, activity, { draw: { role: "candidate", index, count: 3 }, ...more });
/**
 * The given state overrides the defaults: an empty object leaves the phase at "selecting", while
 * `{ phase: "failed" }` replaces it.
 */
const drawState = (state: object): ProcessEvent => ({
  ...at(9),
  ...CALL,
  type: "subagent-draw",
  count: 3,
  phase: "selecting",
  ...state,
});

function delegation(
  events: readonly ProcessEvent[],
  status: ParentStatus = "streaming",
  tool?: ProcessTool,
) {
  // Without events there is no group under "call"; spreading undefined adds nothing, so the
  // defaults in `empty` stand and a call with only a tool can still be built.
  const run = groupSubagentEvents(events).get("call");
  const empty = { parentToolCallId: "call", events: [], createdAt: "" };
  return buildDelegation({ ...empty, ...run, ...(tool && { tool }) }, status);
}
const runs = (...input: Parameters<typeof delegation>) =>
  delegation(...input).entries.flatMap((entry) => (entry.kind === "run" ? entry.run : []));
const draws = (...input: Parameters<typeof delegation>) =>
  delegation(...input).entries.filter((entry) => entry.kind === "draw");

// In the first case t3 waits for both prerequisites. In the second t2 has ended, so only t1 is
// left to wait for. In the third the stray child matches no task and comes last, keeps its own
// "failed" although the reply was cancelled, and makes the count 4; the counts that are zero drop
// out of the line.
test.each<[string, ChildEvent[], ParentStatus, string[], string]>([
  [
    "nothing has started",
    [],
    "streaming",
    ["queued:0 queued", "queued:1 queued", "queued:2 queued t2,t1"],
    "3 个子任务 · 3 个排队",
  ],
  [
    "the second started first and has ended",
    [task(1, STARTED), task(0, STARTED), task(1, ended("completed"))],
    "streaming",
    ["c0 running", "c1 completed", "queued:2 queued t1"],
    "3 个子任务 · 1 个运行中 · 1 个排队 · 1 个已结束",
  ],
  [
    "the reply was stopped",
    [task(0, STARTED), child("stray", ended("failed"))],
    "cancelled",
    ["c0 cancelled", "queued:1 cancelled", "queued:2 cancelled", "stray failed"],
    "4 个子任务 · 4 个已结束",
  ],
])("a plan keeps its order when %s", (_, events, status, cards, line) => {
  const { entries, summary } = delegation([PLAN, ...events], status);
  // The template joins the waiting keys with commas, and `trim` removes the space left when there
  // are none.
  const shown = entries.map((entry) =>
    `${entry.key} ${entry.status} ${entry.kind === "run" ? entry.waitingFor : ""}`.trim(),
  );
  expect([shown, summary]).toEqual([cards, line]);
});

test("a refused call is one card with the call's result, which no task of a batch shows", () => {
  const call = runningTool("call", "spawn_subagent", '{"task":" 写 "}');
  const tool = { ...call, status: "failed", resultSummary: "没有这个成员" } as const;
  // With neither plan nor events the list would be empty, so the call itself becomes the one card.
  expect(delegation([], "complete", tool).entries).toMatchObject([{ status: "failed" }]);
  const run = required(runs([], "complete", tool)[0]);
  expect([subagentAssignedTask(run), subagentSummary(run)]).toEqual(["写", "没有这个成员"]);
  // Arguments cut off in the middle of the JSON give no task instead of throwing.
  expect(subagentAssignedTask({ ...run, tool: { ...tool, inputSummary: '{"ta' } })).toBeUndefined();
  // One started task and two placeholders share the failed call, and none of them takes its result
  // as a summary.
  expect(runs([PLAN, task(0, STARTED)], "error", tool).map(subagentSummary)).toEqual(["", "", ""]);
});

// The first row has other text and another `at` value in the two builds, yet its id must match.
// The tool call splits the thinking into two rows, and passing false for streaming turns the call
// that never finished into a cancelled one.
test("a child's rows keep their ids while text joins them, and a stop ends its tool calls", () => {
  const think = (delta: string, n: number) => child("c", { type: "thinking-delta", delta }, at(n));
  const call = child("c", {
    type: "tool-start",
    toolCallId: "r",
    toolName: "read",
    inputSummary: "",
  });
  const early = subagentProcessingItems([think("一", 1)], true);
  const late = subagentProcessingItems(
    [think("一二", 7), think("三", 8), call, think("四", 9)],
    false,
  );
  expect(late).toMatchObject([
    { id: early[0]?.id, content: "一二三" },
    { tool: { status: "cancelled", label: "工具已停止" } },
    { content: "四" },
  ]);
});

test("a repeated report of usage replaces the earlier one", () => {
  const counts = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, attempt: 1 };
  const fixed = { ...counts, turnId: "t", modelConfigId: "a", status: "completed" } as const;
  const usage = (observationId: string, totalTokens: number) =>
    child("c", { ...fixed, type: "usage", observationId, totalTokens });
  // The second report of "a" replaces 12 with 30, so the total is 30 + 8 = 38 and not 50, from two
  // observations.
  const events = [usage("a", 12), usage("b", 8), usage("a", 30)];
  expect(runs(events).map(subagentUsage)).toEqual([{ observations: 2, tokens: 38 }]);
});

// Each build makes new run objects, the placeholder of the third task included, so
// `isSameChildRun` has to compare what they hold and not the objects themselves. Only the second
// child received a new event.
test("an event of one child leaves the cards of the others as they are", () => {
  const events = [PLAN, task(0, STARTED), task(1, STARTED)];
  const before = runs(events);
  const after = runs([...events, task(1, { type: "text-delta", delta: "雨" })]);
  const unchanged = after.map((run, index) => isSameChildRun(run, required(before[index])));
  expect(unchanged).toEqual([true, false, true]);
});

/**
 * One of three candidates has ended, which gives the "1/3" of a draw in progress; a failed one
 * counts too.
 */
const CANDIDATES = [candidate(2, STARTED), candidate(0, ended("failed")), candidate(1, STARTED)];
/**
 * The index starts at zero, so 1 is shown as candidate 2.
 */
const chosenBy = (selectedBy: string) => ({ phase: "selected", selectedBy, selectedIndex: 1 });

// A null state means that no draw event was sent. An empty one leaves the phase at "selecting",
// which a cancelled reply still turns into "cancelled". Rows without a fifth value expect no
// title.
test.each<[object | null, ParentStatus, string, string, string?]>([
  [null, "streaming", "running", "抽卡中 1/3"],
  [null, "error", "cancelled", "已停止"],
  [{ phase: "evaluating" }, "streaming", "running", "评估中"],
  [{}, "cancelled", "cancelled", "已停止"],
  [{ reason: "超时" }, "streaming", "running", "等待选择", "评估助手没有完成选择，已改为由你选择"],
  [
    chosenBy("only-success"),
    "complete",
    "completed",
    "已采用候选 2",
    "只有候选 2 成功，已直接采用",
  ],
  [{ phase: "failed" }, "complete", "failed", "失败", "抽卡没有产生结果"],
])("a draw in the state %j of a %s reply", (state, parentStatus, status, label, title) => {
  const entry = required(
    draws([...CANDIDATES, ...(state ? [drawState(state)] : [])], parentStatus)[0],
  );
  expect([
    entry.status,
    drawStatusLabel(entry.group, entry.status, parentStatus),
    drawSelectionTitle(entry.group.state),
  ]).toEqual([status, label, title]);
});

// The evaluator's event comes first and the other draw's candidate last, yet the cards follow the
// plan, candidates go by index with the evaluator after them, and the group keeps the member's
// name and not the evaluator's.
test("two draws of a batch keep their candidates and their states apart", () => {
  const [first, second] = [{ batchTask: place(0) }, { batchTask: place(1) }];
  const evaluator = { ...second, name: "评估助手", draw: { role: "evaluator", count: 3 } };
  const events = [
    PLAN,
    child("judge", STARTED, evaluator),
    ...[2, 0, 1].map((index) => candidate(index, STARTED, second)),
    candidate(0, STARTED, { ...first, childId: "other" }),
  ];
  // The state carries both `selectedIndex` 1 and `selectedChildId` "d2"; only d2 may count as
  // adopted, so the child id wins over the index.
  const state = drawState({ ...second, ...chosenBy("evaluator"), selectedChildId: "d2" });
  const groups = draws([...events, state]).map(({ group }) => group);
  const cards = groups.map((group) =>
    drawGroupRuns(group).map((run) => [run.events[0]?.childId, drawCandidateAdopted(group, run)]),
  );
  expect(cards.map(String)).toEqual(["other,false", "d0,false,d1,false,d2,true,judge,false"]);
  expect(groups.map(({ name }) => name)).toEqual(["写手", "写手"]);
  const unchanged = draws(events).map(({ group }, index) =>
    isSameDrawGroup(group, required(groups[index])),
  );
  // The state names the second task, so the first draw must compare as unchanged.
  expect(unchanged).toEqual([true, false]);
});
