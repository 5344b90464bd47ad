// Turns what a child's agent does into the activities that the parent's conversation shows.
import type { AgentEvent } from "@/agent/loop/events";
import type { TurnState } from "@/agent/loop/retry/turn-retries";
import { KilnWritingAgentEventMapperV1, type MappedRun } from "@/agent/toolkit/event-mapper";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import {
  WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH,
  WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH,
} from "@/domain/conversation/replies/event-fields";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { cutText } from "@/domain/core/text/cut-text";
import { usageStatus } from "@/domain/models/usage-records";
import type { Clock } from "@/platform/platform";
import type { ChildRun } from "./child-run";

export type ChildEventProjector = (event: AgentEvent) => void;

/**
 * Settings for one projector; without directToolName no tool call takes the direct path.
 */
export interface ChildProjectionOptions {
  readonly clock: Pick<Clock, "now">;
  /** A tool that the writing agent's mapper doesn't know, and whose calls are to be shown. */
  readonly directToolName?: string | undefined;
}

/**
 * Returns a function that sends each agent event to the run as zero or more activities. One mapper
 * is created up front and reused for all events of the projector.
 */
export function createChildEventProjector(
  childSpec: MappedRun,
  run: Pick<ChildRun, "emit">,
  { clock, directToolName }: ChildProjectionOptions,
): ChildEventProjector {
  const mapper = new KilnWritingAgentEventMapperV1(childSpec, clock);
  return (event) => {
    // The direct forms are tried first, and an event they handle never reaches the mapper, so it
    // can't be shown twice. Reply text depends on this path, because childProcessActivity has no
    // case for text.
    const direct = textActivity(event) ?? directToolActivity(event, directToolName);
    if (direct) return run.emit(direct);
    for (const mapped of mapper.map(event)) {
      const activity = childProcessActivity(mapped);
      if (activity) run.emit(activity);
    }
  };
}

/**
 * Narrows an event to the fields that a subagent activity carries. Fields are picked by name, so
 * anything else on the event stays out of the conversation. The library manager's process events
 * pass through here as well.
 */
export function childProcessActivity(
  event: WritingAgentEvent | AgentProcessEvent,
): SubagentActivity | undefined {
  switch (event.type) {
    case "thinking-delta":
      return { type: event.type, delta: event.delta };
    case "tool-start": {
      const { type, toolCallId, toolName, inputSummary } = event;
      return { type, toolCallId, toolName, inputSummary };
    }
    case "tool-end": {
      const { type, toolCallId, toolName, status, resultSummary } = event;
      return { type, toolCallId, toolName, status, resultSummary };
    }
    case "retry-scheduled": {
      const { type, summary, nextAttempt, maxAttempts, retryAt } = event;
      return { type, summary, nextAttempt, maxAttempts, retryAt };
    }
    // Other event types are dropped, and callers must expect undefined. A new type stays hidden
    // until it gets a case.
    default:
      return undefined;
  }
}

/** Nothing when the provider's counts are not token counts. */
export function childUsage(
  { usage, stopReason }: AssistantMessage,
  { turnId, attempt }: Pick<TurnState, "turnId" | "attempt">,
  modelConfigId: string,
): SubagentActivity | undefined {
  // Just these five counters are taken, so other fields of `usage` affect neither the check nor
  // the result.
  const { input, output, cacheRead, cacheWrite, totalTokens } = usage;
  const counts = { input, output, cacheRead, cacheWrite, totalTokens };
  // One bad count discards the whole record: input 12 with output 3.5 gives undefined, as does a
  // negative, NaN or unsafe integer. Zero is valid.
  if (!Object.values(counts).every((count) => Number.isSafeInteger(count) && count >= 0)) {
    return undefined;
  }
  // The attempt is part of the id, so a retried turn is recorded separately: turn "t1" gives
  // "t1:attempt:1" and then "t1:attempt:2".
  return {
    type: "usage",
    observationId: `${turnId}:attempt:${attempt}`,
    turnId,
    attempt,
    modelConfigId,
    status: usageStatus(stopReason),
    ...counts,
  };
}

function textActivity(event: AgentEvent): SubagentActivity | undefined {
  if (event.type !== "message_update") return undefined;
  const update = event.assistantMessageEvent;
  // Other updates, such as thinking, return undefined here and go on to the mapper.
  return update.type === "text_delta" ? { type: "text-delta", delta: update.delta } : undefined;
}

/**
 * Builds start and end activities for the one tool named by the projector's options, in the same
 * shape that childProcessActivity gives mapped tools.
 */
function directToolActivity(event: AgentEvent, name?: string): SubagentActivity | undefined {
  // An undefined `name` equals no tool name, so every tool call is then left to the mapper.
  if (!("toolName" in event) || event.toolName !== name) return undefined;
  const { toolCallId, toolName } = event;
  if (event.type === "tool_execution_start") {
    // Missing arguments are shown as "{}". The JSON is cut afterwards, so a long summary may end
    // in mid-value and must not be parsed.
    const args = JSON.stringify(event.args ?? {});
    const inputSummary = cutText(args, WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH);
    return { type: "tool-start", toolCallId, toolName, inputSummary };
  }
  // Events of this tool between start and end make no direct activity.
  if (event.type !== "tool_execution_end") return undefined;
  // A result without text gets a fixed sentence, even when the call failed; the status tells the
  // two apart.
  const text = contentText(event.result.content ?? []) || "工具执行完成。";
  return {
    type: "tool-end",
    toolCallId,
    toolName,
    status: event.isError ? "failed" : "succeeded",
    resultSummary: cutText(text, WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH),
  };
}
