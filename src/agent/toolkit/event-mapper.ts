import type { AgentEvent } from "@/agent/loop/events";
import { type AgentMessage, assistantContextTokens } from "@/agent/loop/messages";
import type { RetrySchedule } from "@/agent/loop/retry/turn-retries";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import type { AgentQuestion } from "@/domain/agent/questions/questions";
import { type WritingAgentEvent, writingAgentEventSchema } from "@/domain/agent/run-events";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { LibraryProposalReference } from "@/domain/conversation/chat-message";
import { MAX_EVENT_SUMMARY_LENGTH } from "@/domain/conversation/replies/event-fields";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import { type AppError, QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { cutText } from "@/domain/core/text/cut-text";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { Clock } from "@/platform/platform";
import {
  delegatedPayloads,
  type EventPayload,
  type PayloadOf,
  shownToolName,
  toolInputSummary,
  toolResultSummary,
} from "./event-payloads";
import { KilnThinkingSummary } from "./thinking-summary";

export interface MappedRun
  extends Pick<WritingAgentEvent, "runId" | "projectId" | "workspaceType"> {
  readonly activeTarget: WritingAgentTarget | null;
  readonly model: Pick<CustomModelConfig, "baseUrl">;
}

export interface StagedLibraryProposal {
  readonly id: string;
  readonly mutation: Omit<LibraryProposalReference, "id"> & { readonly summary: string };
}

type RunStatus = PayloadOf<"run-end">["status"];
type LoopEvent<Type> = Extract<AgentEvent, { readonly type: Type }>;

const NO_REPLY: AppError = { code: "protocol", message: "写作运行异常结束，未收到助手回复。" };
const BROKEN_OFF: AppError = { code: "unknown", message: "写作运行异常中断。" };

/** Makes the numbered events of one run: at most one "run-start" and one "run-end". */
export class KilnWritingAgentEventMapperV1 {
  private sequence = 0;
  private started = false;
  private ended = false;
  /** Of the text passed on in this attempt of a turn, which a retry takes back. */
  private attemptTextLength = 0;
  private readonly thinking = new KilnThinkingSummary();

  constructor(
    private readonly run: MappedRun,
    private readonly clock: Pick<Clock, "now">,
    /** Once it is aborted, no text is passed on, and the loop's end counts as "cancelled". */
    private readonly signal?: AbortSignal,
  ) {}

  map(event: AgentEvent): WritingAgentEvent[] {
    if (this.ended) return [];
    const thought = this.cancelled ? undefined : this.thinking.map(event);
    if (thought) return [this.event({ type: "thinking-delta", delta: thought })];
    switch (event.type) {
      case "agent_start":
        return this.startIfNeeded();
      case "turn_start":
        this.attemptTextLength = 0;
        return [];
      case "message_update":
        return this.textDelta(event);
      case "tool_execution_start":
        return this.toolStart(event);
      case "tool_execution_end":
        return this.toolEnd(event);
      case "agent_end":
        return [this.loopEnd(event.messages)];
      default:
        return [];
    }
  }

  startIfNeeded(): WritingAgentEvent[] {
    if (this.started || this.ended) return [];
    this.started = true;
    return [this.event({ type: "run-start", activeTarget: this.run.activeTarget })];
  }

  terminalIfNeeded(status: RunStatus, failure?: unknown): WritingAgentEvent | undefined {
    if (this.ended) return undefined;
    return this.finish(status, status === "failed" ? this.errorOf(failure) : undefined);
  }

  proposal(staged: Pick<AgentProposal, "id" | "revision" | "summary">): WritingAgentEvent {
    return this.event({
      type: "proposal-staged",
      proposalId: staged.id,
      proposalRevision: staged.revision,
      summary: eventSummary(staged.summary),
    });
  }

  libraryProposal({ id, mutation }: StagedLibraryProposal): WritingAgentEvent {
    const { summary, domain, libraryId } = mutation;
    return this.event({
      type: "library-proposal-staged",
      summary: eventSummary(summary),
      reference: { id, domain, libraryId },
    });
  }

  question(question: AgentQuestion): WritingAgentEvent {
    return this.event({ type: "question", question });
  }

  contextCompaction(progress: PayloadOf<"context-compaction">): WritingAgentEvent {
    return this.event({ ...progress, type: "context-compaction" });
  }

  contextUsage(reply: AssistantMessage): WritingAgentEvent[] {
    const contextTokens = assistantContextTokens(reply);
    if (this.isOver || contextTokens === undefined) return [];
    return [this.event({ type: "context-usage", contextTokens })];
  }

  retryScheduled(
    { nextAttempt, maxAttempts, retryAt }: RetrySchedule,
    summary: string,
  ): WritingAgentEvent[] {
    if (this.isOver) return [];
    const discardedTextLength = this.attemptTextLength;
    this.attemptTextLength = 0;
    const retry = { type: "retry-scheduled", summary, nextAttempt, maxAttempts, retryAt } as const;
    return [this.event(discardedTextLength > 0 ? { ...retry, discardedTextLength } : retry)];
  }

  libraryProcess(event: AgentProcessEvent, idPrefix: string, label: string): WritingAgentEvent[] {
    if (this.isOver) return [];
    return delegatedPayloads(event, idPrefix, label).map((payload) => this.event(payload));
  }

  private get cancelled(): boolean {
    return this.signal?.aborted === true;
  }

  private get isOver(): boolean {
    return this.cancelled || this.ended;
  }

  private textDelta({ assistantMessageEvent: update }: LoopEvent<"message_update">) {
    if (update.type !== "text_delta" || this.cancelled) return [];
    this.attemptTextLength += update.delta.length;
    return [this.event({ type: "text-delta", delta: update.delta })];
  }

  private toolStart({ toolCallId, toolName, args }: LoopEvent<"tool_execution_start">) {
    const inputSummary = toolInputSummary(args);
    return [
      this.event({
        type: "tool-start",
        toolCallId,
        toolName: shownToolName(toolName),
        inputSummary,
      }),
    ];
  }

  private toolEnd(call: LoopEvent<"tool_execution_end">) {
    const { toolCallId, toolName, isError } = call;
    const end = { type: "tool-end", toolCallId, toolName: shownToolName(toolName) } as const;
    if (this.cancelled) {
      const resultSummary = "运行已停止，迟到工具结果未形成新提案。";
      return [this.event({ ...end, status: "cancelled", resultSummary })];
    }
    const resultSummary = toolResultSummary(call);
    return [this.event({ ...end, status: isError ? "failed" : "succeeded", resultSummary })];
  }

  private loopEnd(messages: readonly AgentMessage[]): WritingAgentEvent {
    const reply = messages.findLast((message) => message.role === "assistant");
    if (this.cancelled || reply?.stopReason === "aborted") return this.finish("cancelled");
    if (!reply) return this.finish("failed", NO_REPLY);
    if (reply.stopReason !== "error") return this.finish("completed");
    return this.finish("failed", safeAgentMessageError(reply, this.run.model));
  }

  private errorOf(failure: unknown): AppError {
    if (failure === undefined) return BROKEN_OFF;
    if (failure instanceof QuillmereError) return failure.detail;
    return safeAgentMessageError(failure, this.run.model);
  }

  private finish(status: RunStatus, error?: AppError): WritingAgentEvent {
    this.ended = true;
    const end = { type: "run-end", status } as const;
    if (error) return this.event({ ...end, message: eventSummary(error.message), error });
    const message = status === "completed" ? "写作运行已完成。" : "写作运行已停止。";
    return this.event({ ...end, message });
  }

  private event(payload: EventPayload): WritingAgentEvent {
    const { runId, projectId, workspaceType } = this.run;
    this.sequence += 1;
    return parse(writingAgentEventSchema, {
      ...payload,
      runId,
      projectId,
      workspaceType,
      sequence: this.sequence,
      occurredAt: new Date(this.clock.now()).toISOString(),
    });
  }
}

/** Proposals and errors may have longer texts than an event can hold. */
function eventSummary(text: string): string {
  return cutText(text, MAX_EVENT_SUMMARY_LENGTH);
}
