/*
 * Pins down which chat messages and conversations the schemas accept, and in what form parsing
 * returns them. The tests build on one minimal valid prompt: most spread further fields over it,
 * so that a refusal can be put down to the field that a case changes. The later tests go through
 * the conversation schema, where parsing a message a second time must hand back the same object,
 * and where ids must be unique across the active session and the history.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import { chatMessageSchema } from "./chat-message";
import { conversationSchema, createEmptyConversation } from "./conversation";

const NOW = "2026-12-17T16:00:31.123Z";
const prompt = { id: "m1", role: "user", content: "写", status: "complete", createdAt: NOW };

const event = (fields: object) => ({ sequence: 0, occurredAt: NOW, ...fields });
const draw = {
  parentToolCallId: "t",
  memberId: "m",
  name: "编辑",
  count: 2,
  type: "subagent-draw",
};

// A strict schema refuses keys it doesn't know, so a field that a run records but the schema lacks
// would fail here. The subagent event carries a text-delta as its activity, a type that the next
// test refuses as an event of the message itself.
test("a reply keeps the whole record of its run", () => {
  const reply = {
    ...prompt,
    id: "m2",
    runId: "r1",
    role: "assistant",
    proposalIds: ["proposal_1"],
    libraryProposalRefs: [{ id: "p", domain: "skill", libraryId: "skilllib_a" }],
    agentEvents: [
      event({ type: "run-start" }),
      event({ type: "thinking-delta", delta: "想" }),
      event({ type: "tool-start", toolCallId: "t", toolName: "any_tool", inputSummary: "" }),
      event({
        type: "subagent",
        childId: "c",
        memberId: "m",
        name: "编辑",
        parentToolCallId: "t",
        activity: { type: "text-delta", delta: "好" },
      }),
      event({ ...draw, phase: "selected", selectedBy: "user", selectedIndex: 1 }),
      event({ type: "run-end", status: "completed", message: "" }),
    ],
    processingSteps: [
      { id: "s1", type: "thinking", content: "想", createdAt: NOW },
      { id: "s2", type: "tool", toolCallId: "t", createdAt: NOW },
    ],
    generationTarget: { projectId: "book_a", workspaceType: "short", documentId: "doc_a" },
    contextTokens: 1200,
  };
  expect(parse(chatMessageSchema, reply)).toEqual(reply);
});

// Each row breaks one rule. "constructor" is a name that every plain object inherits, so a bare
// lookup by event type would find something for it. The 1025 proposal ids are one more than a
// message may hold. A missing runId is fine but null is not, and proposals is a key that the
// strict schema doesn't know.
test.each([
  { agentEvents: [event({ type: "text-delta", delta: "好" })] },
  { agentEvents: [event({ type: "constructor" })] },
  { agentEvents: [event({ type: "thinking-delta", delta: "好".repeat(50_001) })] },
  { agentEvents: [event({ ...draw, phase: "selected" })] },
  { processingSteps: [{ id: "s", type: "tool", content: "", createdAt: NOW }] },
  { proposalIds: Array.from({ length: 1025 }, (_, at) => `proposal_${at}`) },
  { runId: null },
  { proposals: [] },
])("a message that no view could show is refused", (fields) => {
  expect(safeParse(chatMessageSchema, { ...prompt, ...fields }).success).toBe(false);
});

test("a count of tokens that no file can hold is refused before it is written", () => {
  const used = (input: number) => {
    const attempt = { observationId: "o", turnId: "t", attempt: 1, modelConfigId: "m" };
    const tokens = { input, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0 };
    const activity = { type: "usage", status: "completed", ...attempt, ...tokens };
    const child = { childId: "c", memberId: "m", name: "编辑", parentToolCallId: "t" };
    const agentEvents = [event({ type: "subagent", ...child, activity })];
    return safeParse(chatMessageSchema, { ...prompt, agentEvents }).success;
  };
  // 1e999 is valid JSON text but overflows to Infinity, which JSON.stringify would write as null.
  // A fraction such as 1.5 survives the trip and is accepted.
  expect([1.5, JSON.parse("1e999")].map(used)).toEqual([true, false]);
});

test("saving a conversation again looks at its new messages only", () => {
  const conversation = parse(conversationSchema, {
    ...createEmptyConversation(NOW),
    messages: [prompt],
  });
  // Parsing fills in the empty proposalIds, so the parsed message is a new object, unlike the
  // prompt that went in.
  expect(conversation.messages).toEqual([{ ...prompt, proposalIds: [] }]);

  const next = { ...conversation, messages: [...conversation.messages, { ...prompt, id: "m2" }] };
  // toBe compares identity. The first parse's output must be recognised as already checked when it
  // comes in again, or each save would validate the whole conversation anew.
  expect(parse(conversationSchema, next).messages[0]).toBe(conversation.messages[0]);
  // The messages already known must not vouch for the new one beside them: its empty id is still
  // refused.
  const broken = { ...next, messages: [...conversation.messages, { ...prompt, id: "" }] };
  expect(safeParse(conversationSchema, broken).success).toBe(false);
});

test("no two sessions share an id", () => {
  const empty = createEmptyConversation(NOW);
  const session = { id: "a", selectedModelId: "", messages: [], createdAt: NOW, updatedAt: NOW };
  // The id is the creation time without its dashes, colons and dot. Text that isn't such a time,
  // as on the next line, gives the fixed id instead.
  expect(empty.activeSessionId).toBe("session_20261217T160031123Z");
  expect(createEmptyConversation("刚才").activeSessionId).toBe("session_initial");
  expect(safeParse(conversationSchema, { ...empty, history: [session] }).success).toBe(true);
  // Two ways to clash: twice within the history, and once in the history with the active session's
  // id.
  for (const history of [[session, session], [{ ...session, id: empty.activeSessionId }]]) {
    const result = safeParse(conversationSchema, { ...empty, history });
    expect(result.success ? [] : result.error.issues).toEqual([
      { code: "custom", path: ["history"], message: "Conversation session ids must be unique." },
    ]);
  }
});
