/*
 * Checks the way of a chat message into a sync record and back. Most cases build a reply, turn it
 * into a record and compare; the round trips then make a chat message of the record, pass it
 * through the storage schema and export it again. Together they fix what may be lost on the way,
 * such as attachment contents, compaction steps and overlong summaries, and what must survive.
 */
import { expect, test } from "vitest";
import { type ChatMessage, chatMessageSchema } from "@/domain/conversation/chat-message";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { byId } from "@/domain/core/lists/by-id";
import { parse } from "@/domain/core/schema";
import { textFileAttachment } from "../../../../tests/support/agent/chat-turns";
import {
  at,
  reply,
  second,
  textStep,
  thinking,
  toolEnd,
  toolStart,
} from "../../../../tests/support/agent/process-events";
import { sectionEditProposal } from "../../../../tests/support/works/proposals";
import { mobileMessageRecord } from "./message-record";
import { mobileMessageValue } from "./message-value";
import { CONVERSATION_SYNC_RECORD_MAX_CHARS, type ConversationSyncMessage } from "./records";

/**
 * One proposal was applied and later discarded, the other is still being accepted. The id
 * "unreadable" used below is deliberately absent from this map.
 */
const PROPOSALS = byId([
  sectionEditProposal({ id: "undone", status: "applied", discardedAt: second(9) }),
  sectionEditProposal({ id: "accepting", status: "accepting" }),
]);

const PLAIN: ConversationSyncMessage = {
  schemaVersion: 1,
  kind: "quillmere.conversation-message",
  id: "m",
  role: "assistant",
  content: "",
  createdAt: second(0),
  status: "completed",
};

/**
 * The reply counts as complete unless a test overrides its status.
 */
function recordOf(changes: Partial<ChatMessage>) {
  return mobileMessageRecord(reply({ status: "complete", ...changes }), PROPOSALS);
}

/** Parsed, since a received message must be one that can be stored. */
function received(record: ConversationSyncMessage): ChatMessage {
  return parse(chatMessageSchema, mobileMessageValue(record, "a".repeat(64), "电脑"));
}

/**
 * All these events belong to one subagent, c, started by the tool call t1.
 */
function child(n: number, activity: SubagentActivity) {
  const who = { childId: "c", memberId: "editor", name: "编辑", parentToolCallId: "t1" };
  return { ...at(n), type: "subagent", ...who, activity } as const;
}

test("a reply travels with its process, without contents, and comes back the same", () => {
  const record = recordOf({
    status: "cancelled",
    content: "答",
    modelConfigId: "model",
    error: { code: "unknown", message: `错${"🌧".repeat(2500)}` },
    attachments: [textFileAttachment("file", "不上传的附件")],
    proposalIds: ["undone", "unreadable", "accepting"],
    processingSteps: [textStep(1, "thinking", "先想再想")],
    agentEvents: [
      thinking(1, "先想"),
      thinking(2, "再想"),
      toolStart(3, "t1", "spawn", "审稿"),
      child(4, { type: "started", task: "审第一章" }),
      child(5, { type: "text-delta", delta: "很" }),
      child(6, { type: "text-delta", delta: "好" }),
      child(7, { type: "completed", status: "failed", summary: "" }),
      toolEnd(8, "t1", "spawn", "审完"),
      toolStart(9, "t2"),
      toolStart(10, "too long".repeat(40)),
    ],
  });
  // The error is cut after 1,999 of its 2,500 emoji, without splitting the surrogate pair of one.
  // The thinking comes from the two events and is not doubled by the step with the same text. The
  // call t2 never ended, so it is stopped, and the call with an id of 320 characters is dropped
  // alone. The missing proposal is skipped, and the two pieces of output are joined.
  expect(record).toMatchObject({
    status: "stopped",
    errorMessage: `错${"🌧".repeat(1999)}`,
    thinking: "先想再想",
    tools: [
      { id: "t1", status: "completed", inputSummary: "审稿", resultSummary: "审完" },
      { id: "t2", status: "stopped" },
    ],
    subagents: [{ id: "c", toolCallId: "t1", status: "error", task: "审第一章", output: "很好" }],
    proposals: [{ status: "discarded", additions: 1 }, { status: "pending" }],
    attachments: [{ id: "file", kind: "text" }],
  });
  expect(JSON.stringify(record)).not.toContain("不上传的附件");
  // Exporting the received message must give an equal record, or a message would change by merely
  // passing through a device.
  expect(record && mobileMessageRecord(received(record), PROPOSALS)).toEqual(record);
});

test("the largest record of another edition becomes a message that can be stored", () => {
  // Repeated 20 times, this gives the subagent 80,000 characters of output.
  const long = "长".repeat(4000);
  const record: ConversationSyncMessage = {
    ...PLAIN,
    thinking: "想".repeat(120_000),
    tools: [{ id: "t", name: "read", status: "stopped", inputSummary: long }],
    subagents: [
      {
        id: "a",
        name: "名".repeat(240),
        toolCallId: "t",
        status: "skipped",
        output: long.repeat(20),
      },
      { id: "b", name: "无调用", status: "completed" },
    ],
    compactions: [{ id: "k", summary: "前情", createdAt: second(0) }],
    steps: [{ id: "s", type: "compaction", compactionId: "k", createdAt: second(0) }],
  };
  // The only step is a compaction, which is not taken over, so no steps are left. The subagent b
  // has no tool call and thus no events, but must still come back. Only the tool's input is
  // shortened.
  const { steps: _, ...withoutSteps } = record;
  expect(mobileMessageRecord(received(record), PROPOSALS)).toEqual({
    ...withoutSteps,
    tools: [{ id: "t", name: "read", status: "stopped", inputSummary: long.slice(0, 3000) }],
  });
});

test("leaves out what doesn't fit a record", () => {
  // As long as a whole record may be, so the JSON around it is enough to exceed the limit.
  const huge = "a".repeat(CONVERSATION_SYNC_RECORD_MAX_CHARS);
  expect(recordOf({ status: "streaming" })).toBeNull();
  expect(recordOf({ id: "m".repeat(241) })).toBeNull();
  expect(recordOf({ content: huge })).toBeNull();
  // Thinking is a detail that can be dropped to make the record fit, whereas the content above
  // can't be.
  expect(recordOf({ processingSteps: [textStep(1, "thinking", huge)] })).toEqual({
    ...PLAIN,
    detailsOmitted: true,
  });
});
