// What the process view shows of a tool call.
import type { AgentToolResult } from "@/agent/loop/tool";
import { contentText } from "@/agent/transport/messages/system-messages";
import {
  type AgentToolResultDetails,
  agentToolResultDetailsSchema,
} from "@/domain/agent/tools/results";
import {
  WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH,
  WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH,
} from "@/domain/conversation/replies/event-fields";
import { safeParse } from "@/domain/core/schema";
import { cutText } from "@/domain/core/text/cut-text";

/** A web tool's own summary of its result; nothing for other tools. */
export type WebToolSummary = (toolName: string, result: AgentToolResult) => string | undefined;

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

export function toolResultSummary(call: EndedToolCall, webToolSummary?: WebToolSummary): string {
  const { toolName, result, isError } = call;
  const text =
    (!isError && webToolSummary?.(toolName, result)) ||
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
