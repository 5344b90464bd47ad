import { expect, test } from "vitest";
import type { ChatMessage } from "./chat-message";
import { type Conversation, createEmptyConversation } from "./conversation";
import { applyConversationRewrite } from "./rewrite";

const T = "2026-12-17T01:00:00.000Z";
const [user, reply, again, answer] = [
  message("1", "user"),
  message("2", "assistant"),
  message("3", "user"),
  message("4", "assistant"),
];
const newUser = message("5", "user");
const newReply = message("6", "assistant");
const old = chatOf(user, reply, again, answer);

test("a rewrite puts one new turn in the place of a prompt and all after it", () => {
  const earlier = { id: "e", selectedModelId: "", messages: [user], createdAt: T, updatedAt: T };
  const stored = { ...old, history: [earlier] };
  const rewrite = { mode: "rewrite", expected: old, messageId: "3" } as const;
  const next = chatOf(user, reply, newUser, newReply);
  expect(applyConversationRewrite(next, stored, rewrite)).toEqual({ ...next, history: [earlier] });
});

test("nothing else passes for a rewrite", () => {
  const next = chatOf(user, reply, newUser, newReply);
  const cases: [string, Conversation, Conversation, string][] = [
    ["another session is open", { ...next, activeSessionId: "x" }, old, "3"],
    ["something was said since", next, chatOf(user, reply, again, answer, newUser), "3"],
    ["there is no such prompt", next, old, "9"],
    ["a reply was changed", chatOf(user, newUser, newReply), old, "2"],
    ["an earlier message differs", chatOf(newUser, reply, newUser, newReply), old, "3"],
    ["there is no reply", chatOf(user, reply, newUser), old, "3"],
    ["there is more than a turn", chatOf(user, reply, newUser, newReply, newUser), old, "3"],
    ["a message is an old one", chatOf(user, reply, again, newReply), old, "3"],
  ];
  for (const [name, written, stored, messageId] of cases) {
    const rewrite = { mode: "rewrite", expected: old, messageId } as const;
    expect(() => applyConversationRewrite(written, stored, rewrite), name).toThrow(
      "会话已变化，未清除任何历史，请重新打开后重试。",
    );
  }
});

function chatOf(...messages: readonly ChatMessage[]): Conversation {
  return { ...createEmptyConversation(T), messages };
}

function message(id: string, role: ChatMessage["role"]): ChatMessage {
  return { id, role, content: id, status: "complete", createdAt: T, proposalIds: [] };
}
