import type { ChatMessage } from "@/domain/conversation/chat-message";
import type {
  AgentProcessEvent,
  ProcessingStep,
} from "@/domain/conversation/replies/process-record";

// Events and steps of one reply. The number `n` is both the sequence and the second of an event.

export const REPLY_START = Date.parse("2026-01-02T00:00:00.000Z");
export const second = (n: number) => new Date(REPLY_START + n * 1000).toISOString();

export function reply(changes: Partial<ChatMessage> = {}): ChatMessage {
  const fixed = { id: "m", role: "assistant", content: "", proposalIds: [] } as const;
  return { ...fixed, status: "streaming", createdAt: second(0), ...changes };
}

export const at = (n: number) => ({ sequence: n, occurredAt: second(n) });

export function thinking(n: number, delta = "想"): AgentProcessEvent {
  return { ...at(n), type: "thinking-delta", delta };
}

export function toolStart(n: number, toolCallId: string, toolName = "read", inputSummary = "") {
  return { ...at(n), type: "tool-start", toolCallId, toolName, inputSummary } as const;
}

export function toolEnd(n: number, toolCallId: string, toolName = "read", resultSummary = "") {
  const status = "succeeded";
  return { ...at(n), type: "tool-end", toolCallId, toolName, status, resultSummary } as const;
}

export function retry(n: number, retryAt: number): AgentProcessEvent {
  const attempts = { nextAttempt: 2, maxAttempts: 4 };
  return {
    ...at(n),
    type: "retry-scheduled",
    summary: "重试",
    ...attempts,
    retryAt: second(retryAt),
  };
}

export function textStep(n: number, type: "thinking" | "response", content = "文"): ProcessingStep {
  return { id: `${type}:${n}`, type, content, createdAt: second(n) };
}

export function toolStep(n: number, toolCallId: string): ProcessingStep {
  return { id: `tool:${toolCallId}`, type: "tool", toolCallId, createdAt: second(n) };
}
