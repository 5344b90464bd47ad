import { splitAgentProcessText } from "@/domain/agent/process-text";
import {
  MAX_EVENT_SUMMARY_LENGTH,
  WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH,
  WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH,
} from "@/domain/conversation/replies/event-fields";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import { textStart } from "@/domain/core/text/cut-text";
import { type EventPayload, isEventToolName } from "./event-payload";

/** What a run shows of an event of a subagent or library manager that works for it. */
export function delegatedPayloads(
  event: AgentProcessEvent,
  idPrefix: string,
  label: string,
): EventPayload[] {
  return splitAgentProcessText(event).flatMap((piece) => payloadOf(piece, idPrefix, label) ?? []);
}

function payloadOf(
  event: AgentProcessEvent,
  idPrefix: string,
  label: string,
): EventPayload | undefined {
  const labelled = (text: string, most: number) => textStart(`${label} · ${text}`, most);
  switch (event.type) {
    case "subagent":
    case "subagent-plan":
    case "subagent-draw":
    case "thinking-delta":
      return event;
    case "retry-scheduled": {
      const { type, nextAttempt, maxAttempts, retryAt } = event;
      const summary = labelled(event.summary, MAX_EVENT_SUMMARY_LENGTH);
      return { type, summary, nextAttempt, maxAttempts, retryAt };
    }
    case "tool-start":
    case "tool-end": {
      const { toolName } = event;
      if (!isEventToolName(toolName)) return undefined;
      const call = { toolName, toolCallId: `${idPrefix}:${event.toolCallId}` };
      if (event.type === "tool-start") {
        const most = WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH;
        return { type: event.type, ...call, inputSummary: labelled(event.inputSummary, most) };
      }
      const most = WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH;
      const resultSummary = textStart(event.resultSummary, most);
      return { type: event.type, ...call, status: event.status, resultSummary };
    }
    default:
      return undefined;
  }
}
