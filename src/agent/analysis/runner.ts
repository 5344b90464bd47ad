import { type Static, Type } from "typebox";
import { endedReply } from "@/agent/loop/events";
import type { AgentTool } from "@/agent/loop/tool";
import { type OneShotServices, runOneShot } from "@/agent/toolkit/one-shot-run";
import { kilnStrictToolSampling } from "@/agent/toolkit/parameters";
import { controllerFollowing } from "@/agent/transport/http/abort";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import {
  type AnalysisProfile,
  type AnalysisResult,
  type AnalysisSource,
  analysisResultSchema,
} from "@/domain/analysis/records";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { CustomModelConfig } from "@/domain/models/settings";
import { analysisSystemPrompt, analysisUserMessage } from "./prompt";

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

const resultParameters = Type.Object({
  name: Type.String(),
  description: Type.String(),
  content: Type.String(),
});

export function createShortAnalysisRunner(services: OneShotServices): ShortAnalysisRunner {
  return {
    async run({ runId, sources, profile, model, settings }, signal, onProgress) {
      const lifetime = controllerFollowing(signal);
      const timer = setTimeout(() => lifetime.abort(), TIME_LIMIT_MS);
      const { tool, acceptedResult } = createResultTool();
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
          assertNotStopped() {
            if (signal.aborted) throw new QuillmereError("busy", "分析已停止。");
            if (lifetime.signal.aborted) {
              throw new QuillmereError("network", "分析请求超时，请重试。");
            }
          },
          onRetryScheduled: ({ nextAttempt }) =>
            onProgress(`网络波动，准备第 ${nextAttempt} 次尝试…`),
          onEvent(event) {
            if (event.type === "tool_execution_start") onProgress("正在提交分析结果…");
            if (event.type === "message_start") onProgress("正在分析完整短篇…");
            lastReply = endedReply(event) ?? lastReply;
          },
        },
        services,
      ).finally(() => {
        clearTimeout(timer);
        lifetime.abort();
      });

      const result = acceptedResult();
      if (result) return result;
      throw noResult(lastReply, model);
    },
  };
}

/** Keeps the first valid result. After an invalid one the model may try again. */
function createResultTool() {
  let accepted: AnalysisResult | undefined;

  function submit(args: unknown): string {
    if (accepted) return "结果已经提交，本次任务只允许提交一次。";
    accepted = parse(analysisResultSchema, args);
    return "结果已提交预览，待用户确认保存。";
  }

  const tool: AgentTool<Static<typeof resultParameters>> = {
    name: "write_analysis_result",
    label: "生成短篇拆书结果",
    description: "提交 name、description、content 完整 Markdown 正文到预览区。不会保存到资料库。",
    parameters: resultParameters,
    ...kilnStrictToolSampling(resultParameters),
    execute: async (_toolCallId, args) => ({
      content: [{ type: "text", text: submit(args) }],
      details: {},
      terminate: true, // the model has nothing to add, and would be sent the whole story again
    }),
  };
  return { tool, acceptedResult: () => accepted };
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
