import type { AgentEvent } from "@/agent/loop/events";
import { type AgentMessage, assistantContextTokens } from "@/agent/loop/messages";
import { shownToolName } from "@/agent/toolkit/event-payloads";
import { KilnThinkingSummary } from "@/agent/toolkit/thinking-summary";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import { isWebToolName } from "@/domain/agent/tools/names";
import type {
  LibraryAgentEvent,
  LibraryEventPayload,
  LibraryProcessEvent,
  LibraryRunStatus,
} from "@/domain/catalog/agent/events";
import { libraryMutationSchema } from "@/domain/catalog/library/mutation";
import type { ContextCompactionEvent } from "@/domain/conversation/compaction/records";
import {
  MAX_EVENT_SUMMARY_LENGTH,
  WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH,
} from "@/domain/conversation/replies/event-fields";
import { type AppError, toAppError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import { webToolEventSummary } from "@/domain/web-search/tool-details";
import type { Clock } from "@/platform/platform";
import type { LibraryAgentRunSpec } from "./run-spec";

type ToolEnd = Extract<AgentEvent, { readonly type: "tool_execution_end" }>;
type Unnumbered<Event> = Event extends unknown ? Omit<Event, "sequence" | "occurredAt"> : never;

const NO_REPLY: AppError = { code: "protocol", message: "运行异常结束，未收到助手回复。" };

/** Makes the events of one run, and ends them with exactly one "run-end" and one "end". */
export class LibraryAgentEventMapper {
  private sequence = 0;
  private ended = false;
  private readonly thinking = new KilnThinkingSummary();

  constructor(
    private readonly spec: Pick<LibraryAgentRunSpec, "runId" | "workspace" | "model">,
    private readonly clock: Pick<Clock, "now">,
    /** Once it is aborted, no text or mutation is passed on, and the end is "cancelled". */
    private readonly signal: AbortSignal,
  ) {}

  map(event: AgentEvent): LibraryAgentEvent[] {
    if (this.ended) return [];
    const thought = this.cancelled ? undefined : this.thinking.map(event);
    if (thought) return [this.process({ type: "thinking-delta", delta: thought })];
    switch (event.type) {
      case "message_update": {
        const update = event.assistantMessageEvent;
        if (update.type !== "text_delta" || this.cancelled) return [];
        return [this.tagged({ type: "text-delta", delta: update.delta })];
      }
      case "tool_execution_start": {
        const call = shownCall(event);
        return [this.process({ type: "tool-start", ...call, inputSummary: call.toolName })];
      }
      case "tool_execution_end":
        return this.toolEnd(event);
      case "agent_end":
        return this.finish(event.messages);
      default:
        return [];
    }
  }

  process(fields: Unnumbered<LibraryProcessEvent>): LibraryAgentEvent {
    this.sequence += 1;
    const event = { ...fields, sequence: this.sequence, occurredAt: this.now() };
    return this.tagged({ type: "process", event });
  }

  contextUsage(reply: AssistantMessage): LibraryAgentEvent[] {
    const contextTokens = assistantContextTokens(reply);
    if (this.cancelled || this.ended || contextTokens === undefined) return [];
    return [this.tagged({ type: "context-usage", contextTokens })];
  }

  retryRollback({ content }: AssistantMessage): LibraryAgentEvent[] {
    const discardedTextLength = content
      .filter((block) => block.type === "text")
      .reduce((sum, { text }) => sum + text.length, 0);
    if (this.cancelled || this.ended || discardedTextLength === 0) return [];
    return [this.tagged({ type: "retry-rollback", discardedTextLength })];
  }

  contextCompaction(progress: ContextCompactionEvent): LibraryAgentEvent {
    return this.tagged({ type: "context-compaction", occurredAt: this.now(), ...progress });
  }

  /** The end of a run whose loop did not end it. Nothing when the run has ended. */
  failure(failure?: unknown): LibraryAgentEvent[] {
    if (this.ended) return [];
    return this.cancelled ? this.end("cancelled") : this.end("failed", toAppError(failure));
  }

  private get cancelled(): boolean {
    return this.signal.aborted;
  }

  private toolEnd(call: ToolEnd): LibraryAgentEvent[] {
    const end = { type: "tool-end", ...shownCall(call) } as const;
    if (this.cancelled) {
      const resultSummary = "运行已停止，迟到工具结果未形成新提案。";
      return [this.process({ ...end, status: "cancelled", resultSummary })];
    }
    if (call.isError) {
      return [this.process({ ...end, status: "failed", resultSummary: failureSummary(call) })];
    }
    const done = this.process({ ...end, status: "succeeded", resultSummary: resultSummary(call) });
    const mutation = safeParse(libraryMutationSchema, call.result.details);
    if (!mutation.success) return [done];
    const { toolCallId } = call;
    return [done, this.tagged({ type: "mutation", toolCallId, mutation: mutation.output })];
  }

  private finish(messages: readonly AgentMessage[]): LibraryAgentEvent[] {
    const reply = messages.findLast((message) => message.role === "assistant");
    if (this.cancelled || reply?.stopReason === "aborted") return this.end("cancelled");
    if (!reply) return this.end("failed", NO_REPLY);
    if (reply.stopReason !== "error") return this.end("completed");
    return this.end("failed", safeAgentMessageError(reply, this.spec.model));
  }

  private end(status: LibraryRunStatus, error?: AppError): LibraryAgentEvent[] {
    if (this.ended) return [];
    this.ended = true;
    const text = error?.message ?? (status === "completed" ? "运行已完成。" : "运行已停止。");
    return [
      this.process({ type: "run-end", status, message: textStart(text, MAX_EVENT_SUMMARY_LENGTH) }),
      this.tagged({ type: "end", status, ...(error && { error }) }),
    ];
  }

  private tagged(payload: LibraryEventPayload): LibraryAgentEvent {
    const { runId, workspace } = this.spec;
    return { ...payload, runId, domain: workspace.domain, libraryId: workspace.libraryId };
  }

  private now(): string {
    return new Date(this.clock.now()).toISOString();
  }
}

function shownCall({ toolName, toolCallId }: Pick<ToolEnd, "toolName" | "toolCallId">) {
  return { toolName: shownToolName(toolName), toolCallId };
}

function resultSummary(call: ToolEnd): string {
  const webSummary = webToolEventSummary(call.toolName, call.result);
  if (webSummary) return textStart(webSummary, WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH);
  return resultText(call) ?? "工具执行完成。";
}

/** Only the web tools fail with texts that are meant for the author. */
function failureSummary(call: ToolEnd): string {
  return (isWebToolName(call.toolName) && resultText(call)) || "工具执行失败，请检查参数后重试。";
}

function resultText({ result: { content } }: ToolEnd): string | undefined {
  return content && textStart(contentText(content), MAX_EVENT_SUMMARY_LENGTH);
}
