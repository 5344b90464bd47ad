import type { StreamFn } from "@/agent/loop/config";
import {
  createRetryRequestBoundary,
  type FailureClassifier,
} from "@/agent/loop/retry/classification";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { Model } from "@/agent/transport/messages/model";
import {
  type ModelRunSettings,
  mobileRequestOptions,
} from "@/agent/transport/providers/request-options";
import { createMobileModelRuntime } from "@/agent/transport/runtime/model-runtime";
import { QuillmereError } from "@/domain/core/app-error";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { Platform } from "@/platform/platform";

export interface ModelConnectionOptions {
  readonly platform: Pick<Platform, "fetch" | "random">;
  readonly config: CustomModelConfig;
  readonly apiKey: string;
  readonly runSettings: ModelRunSettings;
  readonly timeouts?: RequestTimeouts | undefined;
}

/** `model` and `streamFn` are for the run's agent, `classifyFailure` for its turn retries. */
export interface ModelConnection {
  readonly model: Model;
  readonly streamFn: StreamFn;
  readonly classifyFailure: FailureClassifier;
}

/**
 * One for each run. Settings that the provider can't be sent are refused here: inside the loop the
 * refusal would become a failed reply, and the author would read a general text in its place.
 */
export function createModelConnection(options: ModelConnectionOptions): ModelConnection {
  const { platform, config, apiKey, runSettings, timeouts } = options;
  const requestOptions = mobileRequestOptions(config, runSettings);
  const { fetch, classifyFailure } = createRetryRequestBoundary(platform.fetch);
  const { random } = platform;
  const { stream, model } = createMobileModelRuntime({ fetch, random }, config, apiKey, timeouts);
  const streamFn: StreamFn = (requested, context, given) =>
    stream(requested, context, { ...given, ...requestOptions, maxRetries: 0 });
  return { model, streamFn, classifyFailure };
}

/** Empty for a model that needs none. Refuses one that does, and has none. */
export function usableApiKey(storedKey: string | null, { provider }: CustomModelConfig): string {
  if (!storedKey && modelRequiresApiKey(provider)) {
    throw new QuillmereError("configuration", "所选模型还没有配置 API Key。");
  }
  return storedKey ?? "";
}
