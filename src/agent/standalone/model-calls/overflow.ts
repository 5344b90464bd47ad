import type { AssistantMessage } from "@/agent/transport/messages/message";
import { matchesAny, NON_OVERFLOW_PATTERNS, OVERFLOW_PATTERNS } from "./error-patterns";

const CEREBRAS_OVERFLOW = /^4(?:00|13)\s*(?:status code)?\s*\(no body\)/i;

/** Some providers report no error, but cut the prompt: only the window's size shows that. */
export function isContextOverflow(reply: AssistantMessage, contextWindow?: number): boolean {
  const { stopReason, errorMessage = "", provider, usage } = reply;
  if (stopReason === "error") {
    if (matchesAny(NON_OVERFLOW_PATTERNS, errorMessage)) return false;
    if (provider === "cerebras" && CEREBRAS_OVERFLOW.test(errorMessage)) return true;
    return matchesAny(OVERFLOW_PATTERNS, errorMessage);
  }
  if (!contextWindow) return false;
  const promptTokens = usage.input + usage.cacheRead;
  if (stopReason === "stop") return promptTokens > contextWindow;
  return stopReason === "length" && usage.output === 0 && promptTokens >= 0.99 * contextWindow;
}

/** The reply was cut before it reached its own output limit, so a shorter context may help. */
export function isRecoverableLength({ stopReason, usage }: AssistantMessage, outputLimit: number) {
  return stopReason === "length" && outputLimit > 0 && usage.output < outputLimit;
}

export function getOverflowPatterns(): RegExp[] {
  return [...OVERFLOW_PATTERNS];
}
