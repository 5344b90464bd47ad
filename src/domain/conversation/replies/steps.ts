import type { WritingAgentEvent } from "@/domain/agent/run-events";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { textStart } from "@/domain/core/text/cut-text";
import type { AgentProcessEvent, ProcessingStep } from "./process-record";

/** A longer id would make the whole conversation unsavable. Views match by `toolCallId`. */
const STEP_ID_MAX_LENGTH = 512;

type ResponseStep = Extract<ProcessingStep, { readonly type: "response" }>;
type TextDelta = Extract<WritingAgentEvent, { readonly type: "text-delta" }>;
export type StepEvent =
  | WritingAgentEvent
  | AgentProcessEvent
  | Pick<TextDelta, "type" | "delta" | "sequence" | "occurredAt">;

/** The steps of a reply after an event; nothing when the event adds none. */
export function nextProcessingSteps(
  steps: readonly ProcessingStep[] = [],
  event: StepEvent,
): readonly ProcessingStep[] | undefined {
  const createdAt = event.occurredAt;
  if (event.type === "tool-start") {
    const { toolCallId } = event;
    if (steps.some((step) => step.type === "tool" && step.toolCallId === toolCallId)) return;
    const id = textStart(`tool:${toolCallId}`, STEP_ID_MAX_LENGTH);
    return [...steps, { id, type: "tool", toolCallId, createdAt }];
  }
  if (event.type !== "text-delta" && event.type !== "thinking-delta") return;
  if (event.delta === "") return;
  const type = event.type === "text-delta" ? "response" : "thinking";
  const last = steps.at(-1);
  if (last && "content" in last && last.type === type) {
    return steps.with(-1, { ...last, content: last.content + event.delta });
  }
  return [...steps, { id: `${type}:${event.sequence}`, type, content: event.delta, createdAt }];
}

/** Takes back the text that a failed attempt had streamed. Steps before a tool call keep theirs. */
export function discardTrailingResponseText(message: ChatMessage, count: number): ChatMessage {
  if (count <= 0 || message.content === "") return message;
  const content = message.content.slice(0, -count);
  if (!message.processingSteps) return { ...message, content };
  const steps = [...message.processingSteps];
  let remaining = count;
  for (let at = steps.length - 1; at >= 0 && remaining > 0; at--) {
    const step = steps[at];
    if (step?.type === "tool") break;
    if (step?.type !== "response") continue;
    const kept = step.content.slice(0, -remaining);
    if (kept === "") steps.splice(at, 1);
    else steps[at] = { ...step, content: kept };
    remaining -= step.content.length;
  }
  return { ...message, content, processingSteps: steps };
}

/**
 * The steps that make a finished reply's content: all its text after the last tool call. A reply that
 * was cut and continued, or that thinks in between, has several.
 */
export function finalResponseSteps(steps: readonly ProcessingStep[] = []): readonly ResponseStep[] {
  const afterCalls = steps.slice(steps.findLastIndex(({ type }) => type === "tool") + 1);
  const final = afterCalls.filter((step) => step.type === "response");
  return final.length > 0 ? final : steps.filter((step) => step.type === "response").slice(-1);
}

/** A finished reply's content is its final text; what it said before stays in its steps. */
export function finalizeResponseContent(message: ChatMessage): ChatMessage {
  const final = finalResponseSteps(message.processingSteps);
  return final.length === 0 ? message : withContent(message, final);
}

/** Earlier versions stored only the last piece of such a reply. Its steps have the others. */
export function withWholeContent(message: ChatMessage): ChatMessage {
  const final = finalResponseSteps(message.processingSteps);
  const isLastPiece = final.length > 1 && final.at(-1)?.content === message.content;
  return isLastPiece ? withContent(message, final) : message;
}

function withContent(message: ChatMessage, steps: readonly ResponseStep[]): ChatMessage {
  const content = steps.map((step) => step.content).join("");
  return content === message.content ? message : { ...message, content };
}
