/*
 * Pins the arithmetic of the token budget, row by row, and the exact point at which a prompt is
 * refused. The expected numbers follow from the reserves and ratios in the budget code and change
 * with them.
 */
import { expect, test } from "vitest";
import { assertConversationPromptBudget, resolveContextBudget } from "./context-budget";

// First row: 128,000 less 16,384 for the reply and 6,400 for safety leaves 105,216. In the last
// row a quarter of 330 is only 82, so the minimum of 128 applies.
test.each([
  [128_000, 16_384, [105_216, 105_216, 52_608, 84_172, 26_304, 6144, 6312]],
  [0, 0, [105_216, 105_216, 52_608, 84_172, 26_304, 6144, 6312]],
  [272_000, 128_000, [231_232, 160_000, 80_000, 128_000, 40_000, 6144, 9600]],
  [32_768, 4096, [27_034, 27_034, 13_517, 21_627, 6758, 4055, 1622]],
  [1000, 16_384, [700, 700, 350, 560, 175, 128, 42]],
  [400, 50, [330, 330, 165, 264, 128, 128, 19]],
])("the budget of a window of %i with replies of %i", (contextWindow, maxTokens, expected) => {
  // Object.values follows the order in which the budget's properties are written, so reordering
  // them there breaks this.
  const budget = resolveContextBudget({ contextWindow, maxTokens }, { budgetTokens: 160_000 });
  expect(Object.values(budget)).toEqual(expected);
});

test("a prompt may take nine tenths of the budget with its attachments, and no token more", () => {
  const limits = { contextWindow: 128_000, maxTokens: 16_384 };
  const model = { provider: "custom", api: "openai-completions", modelId: "x", ...limits };
  const file = { id: "a", name: "a1", size: 3, mediaType: "text/plain", content: "文" } as const;
  const attachments = [{ ...file, kind: "text" } as const]; // 36 tokens
  // The space and the line break are trimmed before counting and cost nothing.
  const send = (length: number) => () =>
    assertConversationPromptBudget(
      { message: ` ${"字".repeat(length)}\n`, attachments },
      model,
      160_000,
    );
  expect(send(94_694 - 36)).not.toThrow();
  expect(send(94_695 - 36)).toThrow(
    "消息和附件约 94,695 token，超过当前可用的 94,694 token。已按压缩上下文上限 105,216 token 预留 10% 余量，请缩短内容或调整设置。",
  );
});
