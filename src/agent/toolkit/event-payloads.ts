// What the process view shows of tool calls, and of the subagents and managers that work for a run.
import type { AgentToolResult } from "@/agent/loop/tool";
import { contentText } from "@/agent/transport/messages/system-messages";
import { splitAgentProcessText } from "@/domain/agent/process-text";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import {
  type AgentToolResultDetails,
  agentToolResultDetailsSchema,
} from "@/domain/agent/tools/results";
import {
  MAX_EVENT_SUMMARY_LENGTH,
  WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH,
  WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH,
} from "@/domain/conversation/replies/event-fields";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import { safeParse } from "@/domain/core/schema";
import { cutText, textStart } from "@/domain/core/text/cut-text";
import { webToolEventSummary } from "@/domain/web-search/tool-details";

const MAX_TOOL_NAME_LENGTH = 120;

/** An event before the mapper has given it its run, number and time. */
export type EventPayload = WithoutEnvelope<WritingAgentEvent>;

export type PayloadOf<Type> = Omit<Extract<EventPayload, { readonly type: Type }>, "type">;

type WithoutEnvelope<Event> = Event extends unknown
  ? Omit<Event, "runId" | "projectId" | "workspaceType" | "sequence" | "occurredAt">
  : never;

/** A model may make up any name, and one out of bounds would keep the chat from being saved. */
export function shownToolName(name: string): string {
  return textStart(name, MAX_TOOL_NAME_LENGTH) || "unknown";
}

interface EndedToolCall {
  readonly toolName: string;
  readonly result: AgentToolResult;
  readonly isError: boolean;
}

const SUMMARY_BY_KIND: Record<AgentToolResultDetails["kind"], string> = {
  proposal: "待审提案已暂存。",
  question: "问题已处理。",
  read: "目标已读取。",
  resource: "资源已加载。",
  list: "目录已列出。",
  none: "工具执行完成。",
};

export function toolInputSummary(args: unknown): string {
  const text = payloadText(args) || "参数已按领域契约校验。";
  return cutText(text, WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH);
}

export function toolResultSummary(call: EndedToolCall): string {
  const { toolName, result, isError } = call;
  const text =
    (!isError && webToolEventSummary(toolName, result)) ||
    contentText(result.content ?? []).trim() ||
    (isError ? "工具执行失败，未形成写入。" : detailsSummary(result.details));
  return cutText(text, WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH);
}

function payloadText(args: unknown): string | undefined {
  if (args === undefined || args === null) return undefined;
  if (typeof args === "string") return args.trim();
  try {
    return JSON.stringify(args, null, 2);
  } catch {
    return undefined; // cyclic
  }
}

function detailsSummary(details: unknown): string {
  const parsed = safeParse(agentToolResultDetailsSchema, details);
  if (!parsed.success) return "工具已结束，但结果详情未通过校验。";
  return SUMMARY_BY_KIND[parsed.output.kind];
}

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
