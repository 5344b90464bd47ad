/*
 * Checks the title and preview that a conversation with one prompt and one reply gets in the
 * history, and the label made from its time.
 */
import { expect, test } from "vitest";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { createConversationHistoryItems, historyTimeLabel } from "./items";

function itemOf(prompt: string, reply: string) {
  const common = { status: "complete", createdAt: "now", proposalIds: [] } as const;
  const messages = [
    { ...common, id: "1", role: "user", content: prompt },
    { ...common, id: "2", role: "assistant", content: reply },
  ] as const;
  return createConversationHistoryItems({ ...createEmptyConversation(), messages })[0];
}

// The blank reply in the first case is skipped, so the preview repeats the prompt. 42 and 76
// characters stay whole; one more leaves 41 or 75 and the ellipsis.
test.each([
  [" 写\n\n一个\u3000开头", " ", "写 一个 开头", "写 一个 开头"],
  ["写**开头**", "1. **导语**：\n# 雨", "写开头", "1. 导语： 雨"],
  ["", "看到了。", "未命名对话", "看到了。"], // a file alone
  ["雨".repeat(42), "雪".repeat(76), "雨".repeat(42), "雪".repeat(76)],
  ["雨".repeat(43), "雪".repeat(77), `${"雨".repeat(41)}…`, `${"雪".repeat(75)}…`],
])("title and preview are one short line each (%#)", (prompt, reply, title, preview) => {
  expect(itemOf(prompt, reply)).toMatchObject({ current: true, title, preview });
});

test("the time is local, and absent when it can't be read", () => {
  // Made from local parts, so the label is the same whatever the machine's time zone; month 2 is
  // March.
  expect(historyTimeLabel(new Date(2026, 2, 5, 9, 7).toISOString())).toBe("3/5 09:07");
  expect(historyTimeLabel("昨天")).toBe("");
});
