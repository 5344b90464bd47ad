import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { type ChatMessage, MAX_PROPOSALS_PER_MESSAGE } from "./chat-message";
import { mergeConversationCommittedFacts } from "./committed-facts";
import {
  type Conversation,
  type ConversationSession,
  conversationSchema,
  createEmptyConversation,
} from "./conversation";
import { normalizeInterruptedConversation } from "./interrupted-work";
import {
  allConversationMessages,
  beginConversationSession,
  conversationSessions,
  deleteConversationSession,
  selectConversationSession,
  setConversationWebSearch,
} from "./sessions";

const T1 = "2026-12-17T01:00:00.000Z";
const T2 = "2026-12-17T02:00:00.000Z";
const T3 = "2026-12-17T03:00:00.000Z";

const a = message("a");
const b = message("b");
const empty = createEmptyConversation(T2, "model", "open");
const chat: Conversation = {
  ...empty,
  agentTeamMode: "team",
  webSearchEnabled: true,
  messages: [a],
  history: [session("old", [b], T1)],
};

test("sessions come newest first, and by their ids where the times say nothing", () => {
  const ids = (conversation: Conversation, includeEmpty?: boolean) =>
    conversationSessions(conversation, includeEmpty).map(({ id }) => id);
  expect(ids(empty)).toEqual([]);
  expect(ids(empty, true)).toEqual(["open"]);
  const history = [session("x", [b], T2), session("z", [b], T3), session("y", [b], "?")];
  expect(ids({ ...chat, history: history.slice(0, 2) })).toEqual(["z", "x", "open"]);
  expect(ids({ ...chat, history: history.slice(2) })).toEqual(["y", "open"]);
  expect(allConversationMessages(chat)).toEqual([a, b]);
});

test("a new session keeps the earlier ones that hold something", () => {
  const begun = beginConversationSession(chat, "new", T3);
  expect(begun).toEqual({
    ...empty,
    agentTeamMode: "team",
    activeSessionId: "new",
    activeSessionCreatedAt: T3,
    history: [
      { ...session("open", [a], T2), agentTeamMode: "team", webSearchEnabled: true },
      session("old", [b], T1),
    ],
    updatedAt: T3,
  });
  expect(beginConversationSession(begun, "old", T3).history.map(({ id }) => id)).toEqual(["open"]);
});

test("a session is opened with its own switches, and the open one takes its place", () => {
  expect(selectConversationSession(chat, "open", T3)).toBe(chat);
  expect(selectConversationSession(chat, "none", T3)).toBeNull();
  const selected = selectConversationSession(chat, "old", T3);
  expect(selected).toMatchObject({ messages: [b], activeSessionCreatedAt: T1, updatedAt: T3 });
  expect(selected).not.toHaveProperty("webSearchEnabled");
  expect(selected).not.toHaveProperty("agentTeamMode");
  const back = selected && selectConversationSession(selected, "open", T2);
  expect(back).toEqual({ ...chat, history: [{ ...session("old", [b], T1), updatedAt: T3 }] });
});

test("a session is deleted, the open one for an empty one", () => {
  expect(deleteConversationSession(chat, "old", "new", T3)).toEqual({
    ...chat,
    history: [],
    updatedAt: T3,
  });
  expect(deleteConversationSession(chat, "open", "new", T3)).toMatchObject({
    activeSessionId: "new",
    agentTeamMode: "team",
    messages: [],
    history: chat.history,
  });
  for (const [id, replacement] of [
    ["none", "new"],
    ["open", "open"],
    ["open", "old"],
  ] as const) {
    expect(deleteConversationSession(chat, id, replacement, T3)).toBeNull();
  }
});

test("web search is stored only while it is on", () => {
  expect(setConversationWebSearch(chat, true, T3)).toBe(chat);
  const off = setConversationWebSearch(chat, false, T3);
  expect(off).not.toHaveProperty("webSearchEnabled");
  expect(setConversationWebSearch(off, false, T3)).toBe(off);
  expect(setConversationWebSearch(off, true, T2)).toEqual(chat);
});

test("what was under way when the app ended is settled, and nothing else is touched", () => {
  expect(normalizeInterruptedConversation(chat, T3)).toBe(chat);
  const compaction = { id: "c", status: "running", reason: "manual", createdAt: T1 } as const;
  const processingSteps = [
    { id: "response:1", type: "response", content: "先读第一节。", createdAt: T1 },
    { id: "tool:1", type: "tool", toolCallId: "1", createdAt: T1 },
    { id: "response:2", type: "response", content: "1. 开头", createdAt: T1 },
  ] as const;
  const streaming = message("s", {
    status: "streaming",
    content: "先读第一节。1. 开头",
    contextCompactions: [compaction],
    processingSteps,
  });
  const history = [session("old", [b, streaming], T1), session("older", [b], T1)];
  const settled = normalizeInterruptedConversation({ ...chat, history }, T3);
  expect(settled.history[0]).toMatchObject({
    updatedAt: T3,
    messages: [
      b,
      {
        status: "cancelled",
        content: "1. 开头",
        error: { message: "上次执行已中断，已保存的内容已保留。你可以重新发送任务。" },
        contextCompactions: [{ status: "failed", errorMessage: "运行中断，上下文压缩未完成。" }],
      },
    ],
  });
  expect(settled.history[1]).toBe(history[1]);
  expect([settled.messages[0], settled.updatedAt]).toEqual([a, T3]);
});

test("a save keeps what was written beside it", () => {
  const target = { projectId: "book_a", workspaceType: "short", documentId: "doc_a" } as const;
  const ref = { id: "r", domain: "skill", libraryId: "skill_a" } as const;
  const events = [{ type: "run-start", sequence: 0, occurredAt: T1 }] as const;
  const facts = { appendedAt: T2, generationTarget: target, agentEvents: events };
  const stored: Conversation = {
    ...chat,
    messages: [message("a", { proposalIds: ["p1"], libraryProposalRefs: [ref], ...facts }), b],
  };
  const mine = message("a", { content: "新", proposalIds: ["p2"] });
  const merged = mergeConversationCommittedFacts(
    { ...chat, messages: [mine, message("c")] },
    stored,
  );
  expect(merged.messages).toEqual([
    { ...mine, proposalIds: ["p1", "p2"], libraryProposalRefs: [ref], ...facts },
    b,
    message("c"),
  ]);
  expect(merged.history[0]).toBe(chat.history[0]);

  const newer = { ...merged, history: [] }; // a deleted session stays deleted
  expect(mergeConversationCommittedFacts(newer, stored)).toBe(newer);
});

test("a reply with more proposals than a message holds can still be saved", () => {
  const withProposals = (from: number): Conversation => {
    const proposalIds = Array.from(
      { length: MAX_PROPOSALS_PER_MESSAGE },
      (_, at) => `p${from + at}`,
    );
    const libraryProposalRefs = proposalIds.map(
      (id) => ({ id, domain: "skill", libraryId: "s" }) as const,
    );
    return { ...chat, messages: [message("a", { proposalIds, libraryProposalRefs })] };
  };
  const stored = withProposals(0);
  const merged = mergeConversationCommittedFacts(withProposals(1), stored);
  expect(parse(conversationSchema, merged).messages).toEqual(stored.messages);
});

function message(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return {
    id,
    role: "assistant",
    content: id,
    status: "complete",
    createdAt: T1,
    proposalIds: [],
    ...fields,
  };
}

function session(
  id: string,
  messages: readonly ChatMessage[],
  updatedAt: string,
): ConversationSession {
  return { id, selectedModelId: "model", messages, createdAt: updatedAt, updatedAt };
}
