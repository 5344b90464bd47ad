/*
 * Checks planning, the tool's declaration, argument normalization and result formatting without
 * running a child. The four shared entries cover the cases that planning tells apart: a member
 * without draws, one with a fixed count, one that draws on demand, and a manager. Small helpers
 * fill in a valid item, so a test spells out only the fields it is about.
 */
import { expect, test } from "vitest";
import type { SubagentEntry } from "@/domain/teams/subagent-call";
import { member } from "../../../../tests/support/apps/team";
import { normalizeSpawnArguments, spawnDescription, spawnParameters } from "./declaration";
import { planSubagentTasks } from "./planning";
import { formatSpawnResult } from "./tool";

/**
 * Drawing members are read-only here as well, so one expected line can check the mode label and
 * the draw label together.
 */
const drawing = (draw: object) => ({ agentMode: "pure-read", draw: { enabled: true, ...draw } });
const ENTRIES: readonly SubagentEntry[] = [
  { kind: "member", definition: member("plain") },
  { kind: "member", definition: member("fixed", drawing({ count: 4 })) },
  { kind: "member", definition: member("asked", drawing({ countMode: "auto" })) },
  { kind: "manager", definition: { id: "manager", name: "管理", description: "管库" } },
];

/**
 * The default task is padded with spaces, so a planned 写 also proves the trim.
 */
const plan = (...items: object[]) =>
  planSubagentTasks(
    items.map((item) => ({ subagent_id: "plain", task: " 写 ", ...item })),
    ENTRIES,
  );
const asked = (draw_variants: unknown, task = "写") => ({
  subagent_id: "asked",
  draw_variants,
  task,
});

test("a plan names, trims and completes its tasks", () => {
  // The first item names b twice and adds a blank, which leaves one dependency; its library_id and
  // blank variant vanish because plain uses neither. The third keeps one variant, too few for a
  // draw, so it is merged into the task. The fourth keeps two and becomes a draw of 2.
  const tasks = plan(
    { depends_on: ["b", " b ", ""], library_id: "x", draw_variants: [" "] },
    { key: " b ", subagent_id: "fixed" },
    asked(["冷", " "]),
    asked(["冷", " 暖 "]),
    { subagent_id: "manager", library_id: " x " },
  );
  expect(tasks.map(({ entry, index, ...task }) => task)).toEqual([
    { key: "t1", task: "写", dependsOn: ["b"] },
    { key: "b", task: "写", dependsOn: [], draw: { count: 4 } },
    { key: "t3", task: "写\n\n【补充要求】冷", dependsOn: [] },
    { key: "t4", task: "写", dependsOn: [], draw: { count: 2, variants: ["冷", "暖"] } },
    { key: "t5", task: "写", dependsOn: [], exclusive: true, libraryId: "x" },
  ]);
});

// Each message is a fragment of the expected error. The overlong variant is reported as number 2
// though it was sent third, because the blank one is removed before counting. In the merging row
// the task alone is exactly at the limit of 20000; the 8-character separator and the variant bring
// it to 20009.
test.each<[string, object[]]>([
  ["必须包含 1 到 60 个子任务。", []],
  ["本次提交了 61 个", Array(61).fill({})],
  ["key「_a」无效", [{ key: "_a" }]],
  ["key 重复：t2。", [{ key: "t2" }, {}]],
  ["未知或已停用的子智能体：x", [{ subagent_id: "x" }]],
  ["任务不能为空", [{ task: " " }]],
  ["t1 的内容超过 20000 字", [{ task: "字".repeat(20_001) }]],
  ["draw_variants 必须是字符串数组", [asked([1])]],
  ["每次固定抽 4 份", [{ subagent_id: "fixed", draw_variants: ["冷"] }]],
  ["成员「plain」不是", [{ draw_variants: ["冷"] }]],
  ["第 2 条 draw_variants 超过 1000 字", [asked(["", "冷", "字".repeat(1001)])]],
  ["有 11 条", [asked(Array(11).fill("冷"))]],
  ["并入 draw_variants 后超过", [asked(["冷"], "字".repeat(20_000))]],
  ["t1 不能依赖自己", [{ depends_on: ["t1"] }]],
  ["不存在的任务：x。", [{ depends_on: ["x"] }]],
  ["t1 → t2 → t3 → t2。", [["t2"], ["t3"], ["t2"]].map((depends_on) => ({ depends_on }))],
])("a plan is refused with: %s", (message, items) => {
  expect(() => plan(...items)).toThrow(message);
});

test("the model is offered only the fields and rules that its entries need", () => {
  // The first four fields, key, subagent_id, task and depends_on, are offered to every team. What
  // the slice leaves are the conditional ones, in the order of declaration.
  const fields = (entries: readonly SubagentEntry[]) =>
    Object.keys(spawnParameters(entries).properties.tasks.items.properties).slice(4);
  expect(fields(ENTRIES.slice(0, 2))).toEqual([]);
  expect(fields(ENTRIES)).toEqual(["library_id", "draw_variants"]);
  // Writable is true here, yet the advice on parallel writes must stay out, because it also needs
  // the parallel flag.
  expect(spawnDescription(ENTRIES.slice(0, 1), false, true)).not.toMatch(
    /并行|纯净|抽卡|library_id/,
  );
  expect(spawnDescription(ENTRIES, true, true)).toMatch(
    /^- fixed \(fixed\)［纯净·只读.*］［抽卡×4.*］：fixed 的职责$/m,
  );
});

test("a single task without its list is taken as a list of one", () => {
  const task = { subagent_id: "plain", task: "写" };
  expect(normalizeSpawnArguments({ ...task, key: "a" })).toEqual({ tasks: [task] });
  expect(normalizeSpawnArguments({ tasks: [{ ...task, write_scope: 1 }] })).toEqual({
    tasks: [task],
  });
});

test("sixty summaries share the result's budget, and none ends in half a character", () => {
  // The summary is 801 UTF-16 units long, and the share is 40000 / 60, rounded down to 666. After
  // the first character 665 units remain: 332 emoji take 664, and the last unit would be half a
  // pair, so it has to go.
  const outcome = { status: "completed", summary: `一${"😀".repeat(400)}` } as const;
  const text = formatSpawnResult(plan(...Array(60).fill({})).map((task) => ({ task, outcome })));
  expect(text.match(/^一😀{332}…（已截断）$/gmu)).toHaveLength(60);
});
