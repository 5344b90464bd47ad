import { endedReply } from "@/agent/loop/events";
import { type OneShotServices, runOneShot } from "@/agent/toolkit/one-shot-run";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import type { AnalysisProfile, AnalysisResult, AnalysisSource } from "@/domain/analysis/records";
import { QuillmereError } from "@/domain/core/app-error";
import type { CustomModelConfig } from "@/domain/models/settings";
import { analysisSystemPrompt, analysisUserMessage } from "./prompt";
import { createResultTool } from "./result-tool";

export interface AnalysisRequest {
  readonly runId: string;
  readonly sources: readonly AnalysisSource[];
  readonly profile: AnalysisProfile;
  readonly model: CustomModelConfig;
  readonly settings: AgentRunSettings;
}

export interface ShortAnalysisRunner {
  /** One preset over the whole of the stories. It stores nothing but its usage. */
  run(
    request: AnalysisRequest,
    signal: AbortSignal,
    onProgress: (text: string) => void,
  ): Promise<AnalysisResult>;
}

const TIME_LIMIT_MS = 3_600_000;

export function createShortAnalysisRunner(services: OneShotServices): ShortAnalysisRunner {
  return {
    async run({ runId, sources, profile, model, settings }, signal, onProgress) {
      const lifetime = limitedLifetime(signal);
      const { tool, acceptedResult } = createResultTool(lifetime.assertNotStopped);
      let lastReply: AssistantMessage | undefined;
      await runOneShot(
        {
          runId,
          model,
          runSettings: settings,
          systemPrompt: analysisSystemPrompt(profile),
          userMessage: analysisUserMessage(sources),
          tools: [tool],
          usageModule: "short-analysis",
          usageId: (replyCount) => `${runId}:${profile.id}:${replyCount}`,
          signal: lifetime.signal,
          assertNotStopped: lifetime.assertNotStopped,
          onRetryScheduled: ({ nextAttempt }) =>
            onProgress(`网络波动，准备第 ${nextAttempt} 次尝试…`),
          onEvent(event) {
            if (event.type === "tool_execution_start") onProgress("正在提交分析结果…");
            if (event.type === "message_start") onProgress("正在分析完整短篇…");
            lastReply = endedReply(event) ?? lastReply;
          },
        },
        services,
      ).finally(lifetime.release);

      const result = acceptedResult();
      if (result) return result;
      throw noResult(lastReply, model);
    },
  };
}

function noResult(reply: AssistantMessage | undefined, model: CustomModelConfig): QuillmereError {
  if (reply?.stopReason === "error") {
    const { code, message, status } = safeAgentMessageError(reply, model);
    return new QuillmereError(code, message, status);
  }
  if (reply?.stopReason === "length") {
    return new QuillmereError(
      "protocol",
      "回复超过了模型的单次输出上限，未收到完整分析结果。请调低思考强度，或换用单次输出上限更大的模型。",
    );
  }
  return new QuillmereError("protocol", "未收到完整分析结果，请重试。");
}

/** A signal that is aborted by the caller's, or by the time limit. */
function limitedLifetime(callerSignal: AbortSignal) {
  const controller = new AbortController();
  const abort = () => controller.abort();
  const timer = setTimeout(abort, TIME_LIMIT_MS);
  callerSignal.addEventListener("abort", abort);
  return {
    signal: controller.signal,
    assertNotStopped(): void {
      if (callerSignal.aborted) throw new QuillmereError("busy", "分析已停止。");
      if (controller.signal.aborted) throw new QuillmereError("network", "分析请求超时，请重试。");
    },
    release(): void {
      clearTimeout(timer);
      callerSignal.removeEventListener("abort", abort);
    },
  };
}
