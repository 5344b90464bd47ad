import type { AgentEvent } from "@/agent/loop/events";
import { createMobileAgent } from "@/agent/loop/mobile-agent";
import type { RetryPolicy } from "@/agent/loop/retry/policy";
import { type RetrySchedule, runAgentWithTurnRetries } from "@/agent/loop/retry/turn-retries";
import type { AgentTool } from "@/agent/loop/tool";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { ModelRunSettings } from "@/agent/transport/providers/request-options";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import { assertProviderToolSchemas } from "@/agent/transport/tools/schema-portability";
import { QuillmereError } from "@/domain/core/app-error";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  type ModelUsageRecorder,
  modelUsageObservation,
  recordModelUsage,
} from "@/domain/models/usage-records";
import type { Platform } from "@/platform/platform";
import { createModelConnection } from "./model-connection";

export interface OneShotServices {
  readonly keys: { getApiKey(modelId: string): Promise<string | null> };
  readonly platform: Pick<Platform, "fetch" | "random" | "clock">;
  readonly usage: ModelUsageRecorder;
  readonly retryPolicy?: RetryPolicy;
}

export interface OneShotRun {
  readonly runId: string;
  readonly model: CustomModelConfig;
  readonly runSettings: ModelRunSettings;
  readonly systemPrompt: string;
  readonly userMessage: string;
  readonly tools: readonly AgentTool[];
  readonly usageModule: "team-draft" | "short-analysis";
  readonly signal: AbortSignal;
  /** Throws the caller's own error once the signal is aborted. */
  assertNotStopped(): void;
  /** `replyCount` begins at 1. */
  usageId(replyCount: number, now: number): string;
  onStart?(): void;
  onRetryScheduled(schedule: RetrySchedule): void;
  /** Not called after a stop. */
  onEvent(event: AgentEvent): void;
}

/**
 * Runs an agent on one prompt, outside any conversation; only its usage is stored. What it hands in
 * reaches the caller through the tools or the events, and so does a reply that failed for good.
 */
export async function runOneShot(run: OneShotRun, services: OneShotServices): Promise<void> {
  const { runId, model, signal } = run;
  const { keys, platform, retryPolicy } = services;
  const apiKey = (await keys.getApiKey(model.id).catch(unreadableKey)) ?? "";
  run.assertNotStopped();
  const { agent, classifyFailure } = buildAgent(run, apiKey, platform);
  try {
    run.onStart?.();
    await runAgentWithTurnRetries({
      agent,
      runId,
      initialPrompt: { role: "user", content: run.userMessage, timestamp: platform.clock.now() },
      signal,
      retryPolicy,
      classifyFailure,
      onAssistantMessageEnded: usageRecorder(run, services),
      onRetryScheduled: run.onRetryScheduled,
      onEvent: (event) => {
        if (!signal.aborted) run.onEvent(event);
      },
    });
    run.assertNotStopped();
  } catch (cause) {
    if (cause instanceof QuillmereError) throw cause;
    run.assertNotStopped(); // a stop during the wait for a retry comes as a failure
    const { code, message } = safeAgentMessageError(cause, model);
    throw new QuillmereError(code, message, { cause });
  }
}

function unreadableKey(cause: unknown): never {
  throw new QuillmereError("storage", "无法读取模型密钥，请重试。", { cause });
}

function buildAgent(
  { model: config, runSettings, systemPrompt, tools }: OneShotRun,
  apiKey: string,
  platform: OneShotServices["platform"],
) {
  if (apiKey === "" && modelRequiresApiKey(config.provider)) {
    throw new QuillmereError("configuration", "所选模型尚未配置 API Key。");
  }
  const { classifyFailure, ...connection } = createModelConnection({
    platform,
    config,
    apiKey,
    runSettings,
  });
  assertProviderToolSchemas(tools);
  const agent = createMobileAgent({
    ...connection,
    systemPrompt,
    tools,
    messages: [],
    toolExecution: "sequential",
  });
  return { agent, classifyFailure };
}

function usageRecorder(run: OneShotRun, { usage, platform }: OneShotServices) {
  let replyCount = 0;
  return (reply: AssistantMessage): void => {
    replyCount += 1;
    const now = platform.clock.now();
    const record = modelUsageObservation(reply, run.model, {
      id: run.usageId(replyCount, now),
      occurredAt: new Date(now).toISOString(),
      module: run.usageModule,
      actor: "main",
    });
    recordModelUsage(usage, record);
  };
}
