/*
 * Checks which turns of the history remain beside a new prompt with attachments. A character
 * counts as one token, so the lengths below add up directly to the budget.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { modelConfig } from "../../../../tests/support/models/configs";
import { textAttachment } from "./attachments";
import { fitAttachmentHistory } from "./history";

// 10,000 are left beside the reserves for the output and for safety.
const model = modelConfig("small", { contextWindow: 15_000, maxTokens: 1000 });
const file = (length: number) => [
  textAttachment({ id: "file", name: "a.txt", size: length, text: "字".repeat(length) }),
];
const history = ["old", "new"].flatMap((runId) =>
  (["user", "assistant"] as const).map(
    (role): ChatMessage => ({
      id: `${runId} ${role}`,
      runId,
      role,
      content: "字".repeat(2000),
      status: "complete",
      createdAt: "now",
      proposalIds: [],
    }),
  ),
);

// The four messages take 8000, so a file of 2000 fits exactly. One more character, or a reserve of
// 1, costs the whole oldest turn and not just one message. A file of 10,000 leaves room for none.
test.each([
  [2000, 0, 4],
  [2001, 0, 2],
  [2000, 1, 2],
  [10_000, 0, 0],
])("beside a file of %i and a reserve of %i, %i messages stay", (length, reserve, kept) => {
  expect(fitAttachmentHistory(model, "", file(length), history, reserve)).toEqual(
    history.slice(4 - kept),
  );
});

test("a prompt that cannot fit is refused only when attachments are involved", () => {
  // One character of prompt and 10,000 of file make 10,001, which dropping history can't help.
  expect(() => fitAttachmentHistory(model, "长", file(10_000), [])).toThrow("上下文预算");
  expect(fitAttachmentHistory(model, "长".repeat(20_000), [], history)).toBe(history);
});
