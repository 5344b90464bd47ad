import { conversationSchema, createEmptyConversation } from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import type { Bench } from "./run";

const NOW = "2026-12-17T16:00:31.123Z";

/** The events of one tool call, with the thinking before it. */
const toolCall = (at: number) => [
  { sequence: 3 * at, occurredAt: NOW, type: "thinking-delta", delta: "他推开门，屋里没有人。" },
  {
    sequence: 3 * at + 1,
    occurredAt: NOW,
    type: "tool-start",
    toolCallId: `call_${at}`,
    toolName: "read_chapter",
    inputSummary: "第三章",
  },
  {
    sequence: 3 * at + 2,
    occurredAt: NOW,
    type: "tool-end",
    toolCallId: `call_${at}`,
    toolName: "read_chapter",
    status: "succeeded",
    resultSummary: "他推开门，屋里没有人。".repeat(10),
  },
];

const reply = (at: number) => ({
  id: `run_${at}:assistant`,
  role: "assistant",
  content: "雨停了。",
  status: "complete",
  createdAt: NOW,
  agentEvents: Array.from({ length: 100 }, (_, call) => toolCall(call)).flat(),
});

const STORED = {
  ...createEmptyConversation(NOW),
  messages: Array.from({ length: 50 }, (_, at) => reply(at)),
};
const TEXT = JSON.stringify(STORED);

/** A long chat is checked when it is opened, and at each save while a reply grows. */
const conversation: Bench = async (compare) => {
  const open = parse(conversationSchema, STORED);
  await compare({
    what: "open a chat of 15,000 events",
    ours: ["check it", () => parse(conversationSchema, STORED)],
    beside: ["JSON.parse", () => JSON.parse(TEXT)],
  });
  await compare({
    what: "save it with one changed reply",
    ours: [
      "check it",
      () => parse(conversationSchema, { ...open, messages: [...open.messages, reply(50)] }),
    ],
    beside: ["JSON.stringify", () => JSON.stringify(open)],
  });
};

export default conversation;
