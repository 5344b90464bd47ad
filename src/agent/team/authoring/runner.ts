import { type AgentEvent, endedReply } from "@/agent/loop/events";
import { type OneShotServices, runOneShot } from "@/agent/toolkit/one-shot-run";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import { QuillmereError } from "@/domain/core/app-error";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  assertDraftNotStopped,
  type ReportDraftProgress,
  type SubagentAuthoringDraft,
  type SubagentAuthoringRuntimeContext,
} from "@/domain/teams/authoring";
import { SUBAGENT_AUTHORING_USER_MESSAGE, subagentAuthoringSystemPrompt } from "./prompt";
import { buildSubagentAuthoringTools, isSubagentAuthoringToolDetails } from "./tools";

export interface SubagentAuthoringRunner {
  /** Has the model read the skills and hand in a draft. Only its usage is stored. */
  run(
    context: SubagentAuthoringRuntimeContext,
    model: CustomModelConfig,
    signal: AbortSignal,
    onProgress: ReportDraftProgress,
  ): Promise<SubagentAuthoringDraft>;
}

export function createSubagentAuthoringRunner(services: OneShotServices): SubagentAuthoringRunner {
  return {
    async run(context, model, signal, onProgress) {
      const outcome = new DraftOutcome(model, onProgress);
      await runOneShot(
        {
          runId: "subagent-authoring",
          model,
          runSettings: {
            thinkingLevel: model.defaultThinkingLevel,
            temperature: model.temperatureOptions[1],
          },
          systemPrompt: subagentAuthoringSystemPrompt(context),
          userMessage: SUBAGENT_AUTHORING_USER_MESSAGE,
          tools: buildSubagentAuthoringTools(context),
          usageModule: "team-draft",
          usageId: (replyCount, now) => `team-draft:${now}:${replyCount}`,
          signal,
          assertNotStopped: () => assertDraftNotStopped(signal),
          onStart: () => onProgress("正在根据技能生成子智能体草稿…"),
          onRetryScheduled: ({ nextAttempt, maxAttempts }) =>
            onProgress(`网络波动，正在准备第 ${nextAttempt - 1}/${maxAttempts - 1} 次重试。`),
          onEvent: (event) => outcome.observe(event),
        },
        services,
      );
      return outcome.requireDraft();
    },
  };
}

/** Follows the loop's events: the last draft counts, also when the reply after it failed. */
class DraftOutcome {
  private draft: SubagentAuthoringDraft | undefined;
  private failureText: string | undefined;

  constructor(
    private readonly model: CustomModelConfig,
    private readonly onProgress: ReportDraftProgress,
  ) {}

  observe(event: AgentEvent): void {
    if (event.type === "tool_execution_start") this.onProgress(`正在调用 ${event.toolName}…`);
    if (event.type === "tool_execution_end" && !event.isError) {
      const { details } = event.result;
      if (isSubagentAuthoringToolDetails(details)) this.draft = details.draft;
    }
    const reply = endedReply(event);
    if (reply?.stopReason === "error" || reply?.stopReason === "aborted") {
      this.failureText = safeAgentMessageError(reply, this.model).message;
    }
  }

  requireDraft(): SubagentAuthoringDraft {
    if (this.draft) return this.draft;
    if (this.failureText !== undefined) throw new QuillmereError("protocol", this.failureText);
    throw new QuillmereError("protocol", "生成已结束，但未收到子智能体草稿。请重试。");
  }
}
