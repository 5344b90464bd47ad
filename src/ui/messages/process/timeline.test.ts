/*
 * Tests how a reply's steps, events and proposals turn into the ordered rows of its process block.
 * Many tests build a timeline and shrink it to short texts with `outline`, so that order and
 * grouping can be compared at once; others look at merged events, single items, the visible body
 * or the disclosure check. `EVENTS` and `STEPS` describe the same reply and share call ids and
 * times, so a change to one usually needs the same change in the other.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { ConversationApproval } from "@/ui/messages/changes/approval";
import {
  at,
  reply,
  retry,
  second,
  textStep,
  thinking,
  toolEnd,
  toolStart,
  toolStep,
} from "../../../../tests/support/agent/process-events";
import { agentProcessSource, type ProcessEvent } from "./events";
import { hasProcessingDisclosure, processingItems, visibleResponse } from "./items";
import { isSameItem } from "./same-item";
import { conversationTimeline, type TimelineItem } from "./timeline";
import { workGroupActivityLabel } from "./work-groups";

/**
 * `n` is the second at which the proposal was made. It decides the place only when none of the
 * calls is known.
 */
function approval(id: string, n: number, ...toolCallIds: string[]): ConversationApproval {
  return { id, createdAt: second(n), toolCallIds, render: () => null };
}

/** A work group as its label and members; any other item as its id. */
function outline(items: readonly TimelineItem[]): string[] {
  // A tool group appears in brackets and a single tool as its bare id, so `(a b) c` means one
  // group followed by one tool.
  return items.map((item) => {
    if (item.type !== "work-group") return item.id;
    const members = item.items.map((inner) => {
      if (inner.type === "tool-group") return `(${inner.tools.map(({ id }) => id).join(" ")})`;
      return inner.type === "tool" ? inner.tool.id : "thinking";
    });
    return `${workGroupActivityLabel(item)}: ${members.join(" ")}`;
  });
}

/**
 * Only `a` has an end, so `b`, `c` and `d` are still running. The test of a cancelled reply relies
 * on that count of three.
 */
const EVENTS = [
  toolStart(2, "a"),
  toolEnd(3, "a"),
  toolStart(4, "b", "list"),
  toolStart(5, "c", "edit"),
  toolStart(6, "d"),
];
/**
 * The response at 3 is empty and must not split the work: `a` and `b` still end up in one group.
 * The response at 7 has text and does split it.
 */
const STEPS = [
  textStep(1, "thinking"),
  toolStep(2, "a"),
  textStep(3, "response", ""),
  toolStep(4, "b"),
  toolStep(5, "c"),
  toolStep(6, "d"),
  textStep(7, "response"),
  textStep(8, "thinking"),
];

test("live events complete the stored ones, but never replace a joined text", () => {
  // Events are matched by sequence. At 2 the stored text stays, since the live one is just a
  // fragment of it; at 3 the live end wins with its fuller result; 4 exists only among the live
  // ones; at 5 the stored call stays.
  const stored = [thinking(2, "整段"), toolEnd(3, "a"), toolStart(5, "b")];
  const live = [thinking(2, "段"), toolEnd(3, "a", "read", "全文"), retry(4, 9), thinking(5)];
  expect(agentProcessSource(stored, live)).toEqual([stored[0], live[1], live[2], stored[2]]);
});

test("work is grouped between texts, and only the last group of a streaming reply runs", () => {
  const message = reply({ processingSteps: STEPS, content: "文" });
  expect(outline(conversationTimeline(message, EVENTS))).toEqual([
    "处理完成: thinking (a b) c (d)",
    "response:7",
    "思考中: thinking",
  ]);
  // While the reply streams, its text is already a row of the timeline, so nothing is left for the
  // body.
  expect(visibleResponse(message)).toBe("");
});

test("a group says when its last change failed, but not when a later one succeeded", () => {
  // Both calls are edits, so the sequence of their ends alone decides which change was the last.
  const end = (n: number, id: string, status: "succeeded" | "failed") =>
    ({ ...toolEnd(n, id, "edit"), status }) as const;
  const message = reply({
    status: "complete",
    processingSteps: [toolStep(1, "a"), toolStep(2, "b")],
  });
  const group = (...events: ProcessEvent[]) => outline(conversationTimeline(message, events));
  expect(group(end(3, "a", "succeeded"), end(4, "b", "failed"))).toEqual([
    "处理完成，有修改失败: a b",
  ]);
  expect(group(end(3, "a", "failed"), end(4, "b", "succeeded"))).toEqual(["处理完成: a b"]);
});

test("a finished reply leaves out its body and its proposals, and stops its tools", () => {
  const message = reply({ status: "cancelled", processingSteps: STEPS, content: "文" });
  // The response at 7 leaves the timeline for the body, so the work on both sides of it joins into
  // one group. The proposal is passed in to show that it is left out.
  const timeline = conversationTimeline(message, EVENTS, [approval("p", 5, "c")]);
  expect(outline(timeline)).toEqual(["处理完成: thinking (a b) c (d) thinking"]);
  // Searching the serialized timeline finds the labels however deep the tools are nested: one each
  // for `b`, `c` and `d`.
  expect(JSON.stringify(timeline).match(/工具已停止/g)).toHaveLength(3);
  expect(visibleResponse(message)).toBe("文");
});

test("the body of a continued reply has all its pieces, also as it was stored earlier", () => {
  const processingSteps = [
    toolStep(1, "a"),
    textStep(2, "response", "上"),
    textStep(3, "thinking"),
    textStep(4, "response", "下"),
  ];
  // The stored content may hold the whole text or just its last piece; the body must come out the
  // same.
  for (const content of ["上下", "下"]) {
    const message = reply({ status: "complete", processingSteps, content });
    expect(visibleResponse(message)).toBe("上下");
    expect(outline(conversationTimeline(message, EVENTS))).toEqual(["处理完成: (a) thinking"]);
  }
});

test("proposals follow their last tool call; they and retries are otherwise placed by time", () => {
  // Listed out of order on purpose. `first` names `c` and `a` and goes after `c`, the later of
  // them; `second` goes there too and follows by its time. `early` names an unknown call, so
  // second 0 puts it at the top.
  const approvals = [
    approval("late", 99),
    approval("second", 6, "c"),
    approval("first", 5, "c", "a"),
    approval("early", 0, "unknown"),
  ];
  // The retry shares second 7 with a response and comes after it, as equal times keep the earlier
  // entry in front.
  const events = [...EVENTS, retry(7, 9)];
  expect(
    outline(conversationTimeline(reply({ processingSteps: STEPS }), events, approvals)),
  ).toEqual([
    "approval:early",
    "处理完成: thinking (a b) c",
    "approval:first",
    "approval:second",
    "处理完成: (d)",
    "response:7",
    "retry:7",
    "处理完成: thinking",
    "approval:late",
  ]);
});

test("a delegation is one node, with or without a step, a call or children", () => {
  // The activity's call id is `x` and the second, so the child event at 3 holds call `x3`.
  const child = (n: number, parentToolCallId: string): ProcessEvent => ({
    ...at(n),
    type: "subagent",
    parentToolCallId,
    childId: "k",
    memberId: "k",
    name: "写手",
    activity: { type: "tool-start", toolCallId: `x${n}`, toolName: "edit", inputSummary: "" },
  });
  const spawn = (n: number, id: string) => toolStart(n, id, "spawn_subagent");
  const events = [child(1, "lost"), spawn(2, "s"), child(3, "s"), spawn(4, "new")];
  const message = reply({ processingSteps: [toolStep(2, "s"), textStep(5, "response")] });
  // `lost` has children but no call, `new` has a call but neither step nor children, and `s` has
  // all three. The proposal names `k:x3`, the child's call with the child's id in front, so it
  // follows `subagent:s` despite its time of 9.
  expect(outline(conversationTimeline(message, events, [approval("p", 9, "k:x3")]))).toEqual([
    "subagent:lost",
    "subagent:s",
    "approval:p",
    "subagent:new",
    "response:5",
  ]);
});

test("a reply without steps is read from its events", () => {
  // The thoughts at 1 and 2 join into one item until the tool call interrupts them, and the blank
  // one at 4 leaves no trace. The tool is dated by its start at 3 but takes its status from the
  // end at 5.
  const events = [thinking(1, "甲"), thinking(2, "乙"), toolStart(3, "a"), thinking(4, " ")];
  expect(processingItems(reply(), [...events, toolEnd(5, "a"), thinking(6, "丙")])).toMatchObject([
    { id: "m:thinking:1:0", content: "甲乙" },
    { id: "a", createdAt: second(3), tool: { status: "succeeded" } },
    { content: "丙" },
  ]);
});

test("a compaction is shown only when it has something to tell", () => {
  // `silent` has a record with nothing to report and `gone` has a step without a record, so only
  // `pruned` is left.
  const done = { status: "completed", reason: "threshold", createdAt: second(1) } as const;
  const message = reply({
    contextCompactions: [
      { ...done, id: "silent" },
      { ...done, id: "pruned", omittedTurns: 3 },
    ],
    processingSteps: ["silent", "pruned", "gone"].map((id) => ({
      id,
      type: "compaction",
      compactionId: id,
      createdAt: second(1),
    })),
  });
  expect(outline(conversationTimeline(message, []))).toEqual(["pruned"]);
});

// A single response is the body itself and leaves nothing to disclose, and neither does blank
// thinking. A second response, real thinking, a delegation or a tool call does.
test.each<[boolean, ChatMessage["processingSteps"] & object, ProcessEvent[]]>([
  [false, [textStep(1, "response")], []],
  [true, [textStep(1, "response"), textStep(2, "response")], []],
  [true, [textStep(1, "thinking")], []],
  [true, [textStep(1, "response")], [toolStart(1, "s", "spawn_subagent")]],
  [false, [], [thinking(1, " ")]],
  [true, [], [toolEnd(1, "a")]],
])("a finished reply has a process to disclose: %s (%#)", (has, processingSteps, events) => {
  expect(hasProcessingDisclosure(reply({ status: "complete", processingSteps }), events)).toBe(has);
});

test("a batch changes only the row that it adds to", () => {
  const approvals = [approval("p", 5, "c")];
  const timeline = (processingSteps: typeof STEPS, events: ProcessEvent[]) =>
    conversationTimeline(reply({ processingSteps }), events, approvals);
  const before = timeline(STEPS, EVENTS);
  // Gives the ids of the items that equal none of the earlier ones; rows that disappeared would
  // not be noticed.
  const changed = (after: readonly TimelineItem[]) =>
    after.filter((item) => !before.some((old) => isSameItem(old, item))).map(({ id }) => id);
  // `with` copies the array and replaces just its last step. The other step objects stay the same
  // ones, as the comparison by identity requires.
  const longer = STEPS.with(-1, textStep(8, "thinking", "文文"));
  expect(changed(timeline(longer, [...EVENTS, thinking(9)]))).toEqual(["work:thinking:8"]);
  expect(changed(timeline(STEPS, [...EVENTS, toolEnd(9, "d")]))).toEqual(["work:tool:d"]);
});
