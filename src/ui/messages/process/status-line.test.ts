/*
 * Tests the line above a reply's process with two tables. The first fixes the clock and covers
 * elapsed time, queueing, retries and compaction; the second takes finished replies and covers the
 * note about refused changes. The helpers build the start and end events of tool calls, which each
 * row hands to `processingLabel` along with a reply.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  at,
  REPLY_START,
  reply,
  retry,
  second,
  textStep,
  thinking,
  toolEnd,
  toolStart,
} from "../../../../tests/support/agent/process-events";
import type { ProcessEvent } from "./events";
import { processingLabel } from "./status-line";

const COMPACTING = {
  id: "c",
  status: "running",
  reason: "threshold",
  createdAt: second(0),
} as const;

/**
 * A refusal comes as the result of a call whose status is `succeeded`, so only this text tells it
 * from a change that was made.
 */
const REFUSED = "未修改：没有找到原文片段：雨";
/** Calls that change this in an object, with their results; none for a failure. */
function edits(...calls: [id: string, change: string, result?: string][]): ProcessEvent[] {
  // The index serves as both the sequence and the call id. The arguments break off before the
  // closing quote and brace, so `JSON.parse` would reject them.
  return calls.flatMap(([id, change, result], at) => [
    toolStart(at, `${at}`, "edit", `{"id": "${id}", "content": "${change}`),
    { ...toolEnd(at, `${at}`, "edit", result), status: result ? "succeeded" : "failed" },
  ]);
}
/** Calls that replace a text in one object. */
function replacements(...calls: [from: string, to: string, result: string][]): ProcessEvent[] {
  // Here the arguments are complete JSON, so that the old and new texts can be read from them.
  return calls.flatMap(([original_text, new_text, result], at) => [
    toolStart(
      at,
      `${at}`,
      "edit",
      JSON.stringify({ id: "s", replacements: [{ original_text, new_text }] }),
    ),
    toolEnd(at, `${at}`, "edit", result),
  ]);
}
/** A library's calls are stored without their arguments. */
function libraryCalls(tool: string, ...results: string[]): ProcessEvent[] {
  // The tool's name is passed where the other helpers pass arguments.
  return results.flatMap((result, at) => [
    toolStart(at, `${at}`, tool, tool),
    toolEnd(at, `${at}`, tool, result),
  ]);
}
/**
 * The failed result says that no such tool exists. The table expects a note for `write_chapter`
 * but none for `get_chapter`, `think` or `final_answer`, which would change nothing.
 */
const madeUpCall = (tool: string): ProcessEvent[] => [
  toolStart(1, "x", tool, '{"content": "雨"}'),
  { ...toolEnd(2, "x", tool, `Tool ${tool} not found`), status: "failed" },
];
/**
 * The sequence and time move to the outer event and the rest becomes its `activity`. The parent id
 * `spawn` matches the `spawn_subagent` call in the table below.
 */
const childCall = (event: ReturnType<typeof toolEnd>): ProcessEvent => {
  const { sequence, occurredAt, ...activity } = event;
  const child = { childId: "c", memberId: "m", name: "对白手", parentToolCallId: "spawn" };
  return { type: "subagent", sequence, occurredAt, ...child, activity };
};
/**
 * Gives a finished reply its end at second 7, which is why its row reads 7s although the clock
 * stands at 99.
 */
const END = { ...at(7), type: "run-end", status: "completed", message: "" } as const;

// The last column is the clock in seconds after the reply began. At 9.9 the label rounds up to
// 10s, yet 9900 ms is still short of the 10000 ms that queueing needs. A retry due at 6.2 seen at
// 3 leaves 3.2, shown as 4s. In the row at 6, the response step from second 1 is older than the
// retry and so does not end it.
test.each<[string, Partial<ChatMessage>, ProcessEvent[], number]>([
  ["已处理 10s", {}, [], 9.9],
  ["模型排队中 · 已等待 12s", {}, [thinking(1, "")], 12],
  ["已处理 12s", {}, [thinking(1)], 12],
  ["已处理 12s", { processingSteps: [textStep(1, "response")] }, [], 12],
  ["网络波动，4s 后重试（第 1/3 次）", {}, [thinking(1), retry(2, 6.2)], 3],
  ["正在重试（第 1/3 次）", { processingSteps: [textStep(1, "response")] }, [retry(2, 6)], 6],
  ["已处理 8s", {}, [retry(2, 6), thinking(7)], 8],
  ["已处理 8s", { processingSteps: [textStep(7, "response")] }, [retry(2, 6)], 8],
  ["压缩上下文中", { contextCompactions: [COMPACTING] }, [retry(2, 6)], 3],
  ["已处理 7s", { status: "complete" }, [retry(2, 6), END], 99],
  ["已处理 1s", { status: "error" }, edits(["s_1", "雨", REFUSED]), 99],
  ["已处理 1s", { status: "cancelled" }, [], 99],
  ["已处理 1s", { createdAt: "昨天" }, [], 99],
])("%s (%#)", (label, message, events, now) => {
  expect(processingLabel(reply(message), events, REPLY_START + now * 1000)).toBe(label);
});

// What a later success makes up for is the point of these rows. A refusal in `s_1` is forgiven by
// a later change in `s_1`, or by the same text sent under another id, but not by a different text
// in `s_2`. A refusal after a success still counts, unless it answers the same change sent again.
test.each<[string, string, ProcessEvent[]]>([
  ["a failure", " · 没有修改任何内容", edits(["s_1", "雨"])],
  ["a refusal", " · 没有修改任何内容", edits(["s_1", "雨", REFUSED])],
  [
    "a subagent's",
    " · 没有修改任何内容",
    [childCall(toolEnd(1, "a", "edit", REFUSED)), toolEnd(2, "spawn", "spawn_subagent", "好了")],
  ],
  ["a made-up tool's", " · 没有修改任何内容", madeUpCall("write_chapter")],
  ["a made-up tool's, then made", "", [...madeUpCall("write"), ...edits(["s_1", "雨", "已提交"])]],
  [
    "nothing, by made-up tools that read, think and answer",
    "",
    ["get_chapter", "think", "final_answer"].flatMap(madeUpCall),
  ],
  ["a library's", " · 没有修改任何内容", libraryCalls("edit_skill_entry", REFUSED)],
  ["a new entry's", " · 没有修改任何内容", libraryCalls("create_skill_entry", "未创建：已有")],
  ["of no entry", " · 没有修改任何内容", libraryCalls("edit_skill_entry", "未找到名为「雨」的")],
  ["a library's second", " · 有修改失败", libraryCalls("edit_skill_entry", "已提交", REFUSED)],
  [
    "another place of a text",
    " · 有修改失败",
    replacements(['"走吧。"', "走！\n", REFUSED], ["天晴了。\n", "下雨了。", "已提交"]),
  ],
  [
    "a misquotation, then corrected",
    "",
    replacements(
      ["他推开了门。", "他推开了门。门外有人。", REFUSED],
      ["他推开门。", "他推开门。门外有人。", "已提交"],
    ),
  ],
  ["one of two objects", " · 有修改失败", edits(["s_1", "雨", REFUSED], ["s_2", "雪", "已提交"])],
  ["the second change", " · 有修改失败", edits(["s_1", "雨", "已提交"], ["s_1", "雪", REFUSED])],
  ["refused, then made", "", edits(["s_1", "雨", REFUSED], ["s_1", "雪", "已提交"])],
  ["a wrong id, then the right one", "", edits(["第一节", "雨"], ["s_1", "雨", "已提交"])],
  ["made, then sent again", "", edits(["s_1", "雨", "已提交"], ["s_1", "雨", "未修改：已做过"])],
  ["nothing to do", "", edits(["s_1", "雨", "无需修改：没有变化。"])],
])("a finished reply admits what was refused: %s", (_, note, events) => {
  // The clock can be 0 because a finished reply does not read it. Without a `run-end` event the
  // elapsed time falls back to 0, which is raised to 1s.
  expect(processingLabel(reply({ status: "complete" }), events, 0)).toBe(`已处理 1s${note}`);
});
