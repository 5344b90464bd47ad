import type { WritingAgentEvent } from "@/domain/agent/run-events";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";

/** An event of a run, as its message stores it or as the live run reported it. */
export type ProcessEvent = AgentProcessEvent | WritingAgentEvent;
export type EventOf<Type extends ProcessEvent["type"]> = Extract<ProcessEvent, { type: Type }>;

const NO_EVENTS: readonly ProcessEvent[] = [];

/** The stored and the live events of one run as one list, in the order of their sequence. */
export function agentProcessSource(stored = NO_EVENTS, live = NO_EVENTS): readonly ProcessEvent[] {
  if (stored.length === 0) return live;
  if (live.length === 0 || live === stored) return stored;
  const unmatched = new Map(live.map((event) => [event.sequence, event]));
  const merged = stored.map((event) => {
    const twin = unmatched.get(event.sequence);
    unmatched.delete(event.sequence);
    // The live list keeps only its newest entries, so it may hold just the end of a joined text.
    const isJoinedText = event.type === "thinking-delta" || event.type === "subagent";
    return twin?.type === event.type && !isJoinedText ? twin : event;
  });
  if (unmatched.size === 0) return merged;
  return [...merged, ...unmatched.values()].sort((one, other) => one.sequence - other.sequence);
}

export function isToolEvent(event: ProcessEvent): event is EventOf<"tool-start" | "tool-end"> {
  return event.type === "tool-start" || event.type === "tool-end";
}

export function isSubagentEvent(
  event: ProcessEvent,
): event is EventOf<"subagent" | "subagent-plan" | "subagent-draw"> {
  const { type } = event;
  return type === "subagent" || type === "subagent-plan" || type === "subagent-draw";
}
