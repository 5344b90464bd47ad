import type { Agent } from "@/agent/loop/agent";
import { type AgentEvent, endedReply } from "@/agent/loop/events";
import type { AgentMessage } from "@/agent/loop/messages";
import { type FailureClassifier, isUpstreamTimeout } from "@/agent/loop/retry/classification";
import type { RetryPolicy } from "@/agent/loop/retry/policy";
import { type RetrySchedule, runAgentWithTurnRetries } from "@/agent/loop/retry/turn-retries";
import type { KilnWritingAgentEventMapperV1 } from "@/agent/toolkit/event-mapper";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import type { QuillmereError } from "@/domain/core/app-error";
import { modelRequestTimeout } from "@/domain/models/request-timeout";
import { createWritingReplyGuard } from "./reply-guard";

export interface WritingTurnsOptions {
  readonly agent: Agent;
  readonly prompt: AgentMessage;
  readonly runId: string;
  /** Cuts the wait before a retry short. */
  readonly signal: AbortSignal;
  readonly mapper: KilnWritingAgentEventMapperV1;
  readonly emit: (event: WritingAgentEvent) => void;
  readonly classifyFailure: FailureClassifier;
  readonly cancelled: () => boolean;
  readonly retryPolicy?: RetryPolicy | undefined;
  /** Failed attempts included. */
  readonly onAssistantMessageEnded: (reply: AssistantMessage) => void;
}

/** Drives the agent from the author's prompt to the loop's end. Fails when stopped in a wait. */
export async function runWritingAgentTurns(options: WritingTurnsOptions): Promise<void> {
  const { agent, prompt, runId, signal, mapper, emit, cancelled, retryPolicy } = options;
  const guard = createWritingReplyGuard(agent);
  let cutOffError: QuillmereError | undefined;

  function onEvent(event: AgentEvent): void {
    const reply = endedReply(event);
    if (reply && !cancelled() && !cutOffError && guard.inspect(reply) === "cut-off") {
      cutOffError = guard.cutOffError();
    }
    if (event.type === "agent_end" && cutOffError && !cancelled()) {
      const end = mapper.terminalIfNeeded("failed", cutOffError);
      if (end) emit(end);
    } else {
      mapper.map(event).forEach(emit);
    }
  }

  agent.finishTurn = () => cutOffError && { action: "end" };
  try {
    await runAgentWithTurnRetries({
      agent,
      initialPrompt: prompt,
      runId,
      signal,
      retryPolicy,
      onEvent,
      classifyFailure: (reply) =>
        cancelled() || reply.stopReason === "aborted" ? undefined : options.classifyFailure(reply),
      onAssistantMessageEnded: options.onAssistantMessageEnded,
      onRetryScheduled: (schedule, failed) =>
        mapper.retryScheduled(schedule, retryNotice(schedule, failed)).forEach(emit),
    });
  } finally {
    agent.finishTurn = undefined;
  }
}

function retryNotice(
  { nextAttempt, maxAttempts }: RetrySchedule,
  failed: AssistantMessage,
): string {
  return `${retryCause(failed)}，将进行第 ${nextAttempt - 1}/${maxAttempts - 1} 次重试。`;
}

function retryCause(failed: AssistantMessage): string {
  const timeout = modelRequestTimeout(failed);
  if (timeout) return `模型超过 ${timeout.window}没有返回新内容`;
  return isUpstreamTimeout(failed) ? "小站等待上游模型超时" : "网络连接波动";
}
