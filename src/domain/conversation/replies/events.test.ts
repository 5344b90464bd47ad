/*
 * Feeds scripted run events into a reply and checks what the chat message holds afterwards: its
 * content, steps, process events, proposals, error and compactions. Most tests go through one
 * helper that starts from a streaming reply, applies the events in order and parses the result
 * with the message schema. The last test looks at the separate live list, which is built from the
 * same kind of events.
 */
import { expect, test } from "vitest";
import {
  type ChatMessage,
  chatMessageSchema,
  MAX_PROPOSALS_PER_MESSAGE,
} from "@/domain/conversation/chat-message";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import { type EventBody, eventsOf } from "../../../../tests/support/agent/scripted-agent";
import { projectWritingAgentEvent } from "./events";
import { appendLiveWritingAgentEvent } from "./process-events";

const END: EventBody = { type: "run-end", status: "completed", message: "" };
/**
 * The const assertion keeps the type literal, so the same value fits both as an event and as the
 * activity of a child run.
 */
const text = (delta: string) => ({ type: "text-delta", delta }) as const;
const thinking = (delta: string) => ({ type: "thinking-delta", delta }) as const;
const tool = (toolCallId = "call") =>
  ({ type: "tool-start", toolCallId, toolName: "read", inputSummary: "" }) as const;
const staged = (proposalId: string) =>
  ({ type: "proposal-staged", proposalId, proposalRevision: 1, summary: "改" }) as const;
/**
 * The length says how much of the text streamed so far is to be taken back before the next
 * attempt.
 */
const retry = (discardedTextLength: number): EventBody => ({
  type: "retry-scheduled",
  summary: "重试",
  nextAttempt: 2,
  maxAttempts: 3,
  retryAt: "2026-01-01T00:00:00.000Z",
  discardedTextLength,
});
const child = (childId: string, delta: string): EventBody => ({
  type: "subagent",
  childId,
  memberId: "member",
  name: "写手",
  parentToolCallId: "call",
  activity: text(delta),
});

/** The reply after the events, checked as a save would check it. */
function replyAfter(bodies: readonly EventBody[], before: Partial<ChatMessage> = {}): ChatMessage {
  // Fields given by the test come last and win, for instance a list of proposals that is almost
  // full.
  const reply: ChatMessage = {
    id: "reply",
    role: "assistant",
    content: "",
    status: "streaming",
    createdAt: "now",
    proposalIds: [],
    ...before,
  };
  // Each event works on the conversation that the one before it returned, so the order of the
  // bodies matters.
  const { messages } = bodies
    .map(eventsOf({ runId: "run" }))
    .reduce((chat, event) => projectWritingAgentEvent(chat, "reply", event).conversation, {
      ...createEmptyConversation(),
      messages: [reply] as readonly ChatMessage[],
    });
  // Throws if the events led to a reply that could not be saved, so each test that uses this
  // helper also checks the limits of the schema.
  return parse(chatMessageSchema, messages[0]);
}

/**
 * Steps with text appear as their text, the others as their type.
 */
const stepsOf = ({ processingSteps = [] }: ChatMessage) =>
  processingSteps.map((step) => ("content" in step ? step.content : step.type));

// While a run streams, content is the whole text. At the end it keeps what followed the last tool
// call, or the text before it if nothing followed; the steps keep everything. A retry takes text
// back from the end: discarding 2 of "一二" and "三" with thinking between them removes the last step
// and shortens the first to "一". After a tool call, only the content shrinks and the earlier step
// stays whole.
test.each<[string, EventBody[], string, string[]]>([
  ["text around a tool call", [text("甲"), tool(), text("乙")], "甲乙", ["甲", "tool", "乙"]],
  ["the same at its end", [text("甲"), tool(), text("乙"), END], "乙", ["甲", "tool", "乙"]],
  [
    "the end of an answer that was cut, and continued after more thinking",
    [text("甲"), tool(), text("乙"), thinking("想"), text("丙"), END],
    "乙丙",
    ["甲", "tool", "乙", "想", "丙"],
  ],
  ["the end of a run without a last word", [text("甲"), tool(), END], "甲", ["甲", "tool"]],
  ["a retry", [text("一二三四五六"), retry(3)], "一二三", ["一二三"]],
  [
    "a retry over thinking",
    [text("一二"), thinking("想"), text("三"), retry(2)],
    "一",
    ["一", "想"],
  ],
  ["a retry after a tool call", [text("一二"), tool(), retry(1)], "一", ["一二", "tool"]],
  ["a repeated, longest call id", [tool("x".repeat(512)), tool("x".repeat(512))], "", ["tool"]],
])("content and steps after %s", (_, events, content, steps) => {
  const reply = replyAfter(events);
  expect([reply.content, stepsOf(reply)]).toEqual([content, steps]);
});

// The first two pieces join to 2 characters. The third would make 50,001, one more than an entry
// holds, so it starts a new entry. The last piece of child "a" joins that child's entry although
// child "b" came between.
test("streamed process text joins its own entry, as far as one entry holds it", () => {
  const { agentEvents } = replyAfter([
    thinking("想"),
    thinking("了"),
    thinking("长".repeat(49_999)),
    child("a", "甲"),
    child("b", "乙"),
    child("a", "丙"),
  ]);
  expect(agentEvents).toMatchObject([
    { delta: "想了", sequence: 2, occurredAt: "1970-01-01T00:00:01.000Z" },
    { sequence: 3 },
    { childId: "a", activity: { delta: "甲丙" } },
    { childId: "b" },
  ]);
});

test("a reply references each proposal once, and no more than can be saved", () => {
  // One place is left: the repeated proposal_0 does not use it, proposal_last takes it, and
  // proposal_over is dropped.
  const ids = Array.from({ length: MAX_PROPOSALS_PER_MESSAGE - 1 }, (_, at) => `proposal_${at}`);
  const events = ["proposal_0", "proposal_last", "proposal_over"].map(staged);
  expect(replyAfter(events, { proposalIds: ids }).proposalIds).toEqual([...ids, "proposal_last"]);
});

test("a failed run has an error, and the summary that it was writing fails with it", () => {
  // The compaction gets no end event of its own, so the end of the run has to settle it.
  const reply = replyAfter([
    { type: "context-compaction", phase: "started", reason: "threshold", level: "summary" },
    { type: "run-end", status: "failed", message: "" },
  ]);
  // The run gave an empty message, so a default text stands in the error.
  expect(reply).toMatchObject({
    status: "error",
    error: { code: "unknown", message: "写作智能体运行失败，已保留现有内容。" },
    contextCompactions: [{ id: "run:compaction:1", status: "failed" }],
  });
});

test("the live list holds the last 200 events and none of the reply's text", () => {
  // Makes 500 events, in which calls and text alternate.
  const events = Array.from({ length: 250 }, (_, at) => [tool(`call_${at}`), text("字")])
    .flat()
    .map(eventsOf({ runId: "run" }));
  const tools = events.filter(({ type }) => type === "tool-start");
  // Of the 250 calls, the first 50 are gone. If text counted toward the 200, only 100 calls would
  // be left.
  expect(events.reduce(appendLiveWritingAgentEvent, [])).toEqual(tools.slice(50));
});
