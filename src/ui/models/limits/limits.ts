/**
 * Turns the two typed limits into whole token counts, or into a single warning. The window is
 * checked first, then the output limit, and they are compared only once both are in range. The
 * range check and its warning read the same bounds, so the numbers shown match those enforced.
 */
export interface ModelLimits {
  readonly contextWindow: number;
  readonly maxTokens: number;
}

const CONTEXT_WINDOW = { name: "上下文长度", min: 1024, max: 10_000_000 };
const MAX_TOKENS = { name: "最大输出长度", min: 1, max: 2_000_000 };

export function validateModelLimits(
  contextWindowText: string,
  maxTokensText: string,
): { readonly limits: ModelLimits } | { readonly warning: string } {
  const contextWindow = countWithin(contextWindowText, CONTEXT_WINDOW);
  if (contextWindow === null) return { warning: rangeWarning(CONTEXT_WINDOW) };
  const maxTokens = countWithin(maxTokensText, MAX_TOKENS);
  if (maxTokens === null) return { warning: rangeWarning(MAX_TOKENS) };
  // Equal values pass: 1024 with 1024 is accepted, 8192 with 8193 is not.
  if (maxTokens > contextWindow) return { warning: "最大输出长度不能超过上下文长度。" };
  return { limits: { contextWindow, maxTokens } };
}

type Bounds = typeof CONTEXT_WINDOW;

function countWithin(text: string, { min, max }: Bounds): number | null {
  const count = parseTokenCount(text);
  return count !== null && count >= min && count <= max ? count : null;
}

function parseTokenCount(text: string): number | null {
  const count = Number(text);
  // The pattern refuses forms that Number would take, such as "", "+8192" and "8e3". Outer spaces
  // and leading zeros are fine: " 01024 " gives 1024.
  return /^[0-9]+$/.test(text.trim()) && Number.isSafeInteger(count) ? count : null;
}

function rangeWarning({ name, min, max }: Bounds): string {
  return `请输入 ${min}–${max} 之间的${name}。`;
}
