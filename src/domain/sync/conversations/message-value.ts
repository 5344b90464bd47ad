/*
 * Rebuilds a chat message from a received record. The record holds only summaries, so the process
 * events are made up anew from them, in a form that the export can fold back into the same
 * entries. What the events can't carry in full is kept beside them in the remote part, together
 * with the record's hash and device.
 */
import { textPieces } from "@/domain/agent/process-text";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH,
  WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH,
} from "@/domain/conversation/replies/event-fields";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { textStart } from "@/domain/core/text/cut-text";
import type {
  ConversationSyncMessage,
  ConversationSyncSubagent,
  ConversationSyncTool,
} from "./records";
import { receivedMessageStatus, receivedSubagentStatus, receivedToolStatus } from "./statuses";

/** The chat message of a received record. Its proposals stay on the device that made them. */
export function mobileMessageValue(
  record: ConversationSyncMessage,
  recordHash: string,
  device: string,
): ChatMessage {
  const { id, role, content, createdAt, runId, errorMessage, model } = record;
  const { proposals, subagents, compactions, attachments } = record;
  const processingSteps = (record.steps ?? []).filter(({ type }) => type !== "compaction");
  // Thinking is shown either through the steps or through events, never both. Steps that are all
  // compactions count as none, so the thinking isn't lost with them.
  const thinking = processingSteps.length === 0 ? chunks(record.thinking) : [];
  // All events share the message's creation time, so only the sequence tells their order. Two
  // pieces of thinking, a subagent with one piece of output and one tool give 2 + 3 + 2 events,
  // numbered 0 to 6.
  const agentEvents: readonly AgentProcessEvent[] = [
    ...thinking.map((delta) => ({ type: "thinking-delta" as const, delta })),
    ...(subagents ?? []).flatMap(subagentEvents),
    ...(record.tools ?? []).flatMap((tool) => [toolStart(tool), toolEnd(tool)]),
  ].map((event, sequence) => ({ sequence, occurredAt: createdAt, ...event }));
  // The remote lists are the record's own, uncut, so that a later export passes them on as they
  // came.
  return {
    id,
    role,
    content,
    createdAt,
    status: receivedMessageStatus[record.status],
    ...(runId && { runId }),
    ...(errorMessage !== undefined && { error: { code: "unknown", message: errorMessage } }),
    ...(model?.configId && { modelConfigId: model.configId }),
    proposalIds: [],
    ...(agentEvents.length > 0 && { agentEvents }),
    ...(processingSteps.length > 0 && { processingSteps }),
    remote: {
      recordHash,
      device,
      ...(proposals && { proposals }),
      ...(subagents && { subagents }),
      ...(compactions && { compactions }),
      ...(attachments && { attachments }),
    },
  };
}

/** A subagent is shown under its tool call, so one without a call has no events. */
function subagentEvents(subagent: ConversationSyncSubagent) {
  const { id, name, toolCallId, status, task, summary = "", output } = subagent;
  if (toolCallId === undefined) return [];
  // Start and completion are always both present, even for a subagent that was stopped, so none
  // appears to be still running.
  const activities: readonly SubagentActivity[] = [
    { type: "started", ...(task !== undefined && { task }) },
    ...chunks(output).map((delta) => ({ type: "text-delta" as const, delta })),
    { type: "completed", status: receivedSubagentStatus[status], summary },
  ];
  // The record names no member, so the child's id serves as both. The name is cut only here; the
  // remote part keeps the full one.
  return activities.map((activity) => ({
    type: "subagent" as const,
    childId: id,
    memberId: id,
    name: textStart(name, 80),
    parentToolCallId: toolCallId,
    activity,
  }));
}

/**
 * A missing summary becomes "", which the export leaves out again.
 */
function toolStart({ id, name, inputSummary = "" }: ConversationSyncTool) {
  return {
    type: "tool-start" as const,
    toolCallId: id,
    toolName: name,
    inputSummary: textStart(inputSummary, WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH),
  };
}

/**
 * Each tool gets an end as well, because its status is carried only there.
 */
function toolEnd({ id, name, status, resultSummary = "" }: ConversationSyncTool) {
  return {
    type: "tool-end" as const,
    toolCallId: id,
    toolName: name,
    status: receivedToolStatus[status],
    resultSummary: textStart(resultSummary, WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH),
  };
}

/**
 * Undefined and empty text give no pieces, hence no events.
 */
function chunks(text: string | undefined): readonly string[] {
  return text ? textPieces(text) : [];
}
