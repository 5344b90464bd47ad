import {
  mergeSubagentDelta,
  mergeThinkingProcessText,
  splitAgentProcessText,
} from "@/domain/agent/process-text";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import { textStart } from "@/domain/core/text/cut-text";
import type { AgentProcessEvent } from "./process-record";

const MAX_LIVE_EVENTS = 200;
const SUMMARY_MAX_LENGTH = 2000;

/** What a reply keeps of an event for its process view. */
export function toAgentProcessEvent(event: WritingAgentEvent): AgentProcessEvent | undefined {
  const { sequence, occurredAt } = event;
  switch (event.type) {
    case "run-start":
      return { sequence, occurredAt, type: event.type };
    case "thinking-delta":
      return event.delta === "" ? undefined : withoutRun(event);
    case "proposal-staged":
    case "library-proposal-staged":
      return { sequence, occurredAt, type: "proposal-staged", summary: event.summary };
    case "question": {
      const prompts = event.question.questions.map(({ prompt }) => prompt).join("；");
      const summary = textStart(prompts, SUMMARY_MAX_LENGTH);
      return { sequence, occurredAt, type: event.type, summary };
    }
    case "retry-scheduled": {
      const { discardedTextLength: _, ...kept } = event;
      return withoutRun(kept);
    }
    case "run-end": {
      const { error: _, ...kept } = event;
      return withoutRun(kept);
    }
    case "tool-start":
      return withoutRun(event);
    case "tool-end":
      return withoutRun(event);
    case "subagent":
      return withoutRun(event);
    case "subagent-plan":
      return withoutRun(event);
    case "subagent-draw":
      return withoutRun(event);
    default:
      return undefined;
  }
}

/** Streamed text joins the entry that it continues, as far as one entry can hold it. */
export function appendAgentProcessEvent<Event extends AgentProcessEvent | WritingAgentEvent>(
  events: readonly Event[] = [],
  event: Event,
): readonly Event[] {
  const list = [...events];
  for (const piece of splitAgentProcessText(event)) {
    const at = isSubagentEvent(piece)
      ? list.findLastIndex((entry) => isSubagentEvent(entry) && entry.childId === piece.childId)
      : list.length - 1;
    const earlier = list[at];
    const merged =
      earlier && isSubagentEvent(earlier) && isSubagentEvent(piece)
        ? mergeSubagentDelta(earlier, piece)
        : mergeThinkingProcessText(earlier, piece);
    if (merged) list[at] = merged;
    else list.push(piece);
  }
  return list;
}

export function appendLiveWritingAgentEvent(
  events: readonly WritingAgentEvent[],
  event: WritingAgentEvent,
): readonly WritingAgentEvent[] {
  if (event.type === "text-delta" || event.type === "context-usage") return events;
  if (event.type === "thinking-delta" && event.delta === "") return events;
  return appendAgentProcessEvent(events, event).slice(-MAX_LIVE_EVENTS);
}

function withoutRun<Event extends Pick<WritingAgentEvent, "runId" | "projectId" | "workspaceType">>(
  event: Event,
) {
  const { runId: _, projectId: __, workspaceType: ___, ...kept } = event;
  return kept;
}

function isSubagentEvent<Event extends AgentProcessEvent | WritingAgentEvent>(
  event: Event,
): event is Extract<Event, { readonly type: "subagent" }> {
  return event.type === "subagent";
}
