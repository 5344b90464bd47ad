import { record } from "@/agent/transport/http/json-values";
import type { Payload } from "@/agent/transport/stream/model-api";
import { QuillmereError } from "@/domain/core/app-error";
import {
  alwaysThinks,
  type ModelCapabilities,
  resolveModelCapabilities,
} from "@/domain/models/capabilities";
import { effectiveToolSchemaProfile } from "@/domain/models/providers";
import type { CustomModelConfig, WireApi } from "@/domain/models/settings";
import { anthropicThinkingParameters } from "./anthropic-thinking";
import { renameRole } from "./body-edits";
import { completionsCatalogParameters } from "./completions-catalog";
import { completionsProviderParameters } from "./completions-providers";
import { googleThinkingParameters } from "./google-thinking";
import {
  applyCatalogTransportOptions,
  applyGeminiOpenAIParameters,
  applyPortableToolCallPolicy,
} from "./server-quirks";
import { effectiveThinkingLevel } from "./thinking-levels";

/** What the author chose for one run; the model's defaults stand in for the rest. */
export interface ModelRunSettings {
  readonly thinkingLevel?: string | undefined;
  readonly temperature?: number | undefined;
}

/** To be spread into a request's stream options. */
export interface MobileRequestOptions {
  readonly temperature?: number;
  readonly maxTokens: number;
  /** Rewrites an API's plain body into the provider's dialect. The given body is not changed. */
  readonly onPayload: (body: unknown) => Payload;
}

interface RequestPlan {
  readonly model: CustomModelConfig;
  readonly capabilities: ModelCapabilities;
  /** As it is sent, or "off". */
  readonly level: string;
  readonly maxTokens: number;
}

/** Throws a "configuration" error for settings that the provider can't be sent. */
export function mobileRequestOptions(
  model: CustomModelConfig,
  settings: ModelRunSettings = {},
): MobileRequestOptions {
  const capabilities = resolveModelCapabilities(model);
  const maxTokens = Math.min(capabilities.maxTokens, capabilities.contextWindow);
  const requested = settings.thinkingLevel ?? model.defaultThinkingLevel;
  const level = effectiveThinkingLevel(model, capabilities, model.reasoning ? requested : "off");
  const plan = { model, capabilities, level, maxTokens };
  const temperature = requestTemperature(plan, settings);
  const onPayload = (body: unknown) => inDialect(body, plan);
  // A dry run raises the dialects' refusals now; inside a request they would lose their texts.
  onPayload({});
  return { ...(temperature !== undefined && { temperature }), maxTokens, onPayload };
}

function requestTemperature(
  { model, capabilities, level }: RequestPlan,
  settings: ModelRunSettings,
): number | undefined {
  const thinks = level !== "off" || alwaysThinks(capabilities);
  if (thinks || capabilities.compat.supportsTemperature === false) return undefined;
  const temperature = settings.temperature ?? model.temperatureOptions[1];
  if (model.api === "anthropic-messages" && temperature > 1) {
    throw new QuillmereError("configuration", "Anthropic Messages 的温度范围为 0 到 1。");
  }
  return temperature;
}

/** The order matters: a later step takes back what an earlier one set and this server refuses. */
function inDialect(plainBody: unknown, plan: RequestPlan): Payload {
  const { model, capabilities } = plan;
  const body = { ...record(plainBody) };
  applyPortableToolCallPolicy(body, {
    ...model,
    toolSchemaProfile: effectiveToolSchemaProfile(model),
  });
  THINKING_BY_API[model.api](body, plan);
  if (model.api === "openai-completions" && model.supportsDeveloperRole === false) {
    renameRole(body, "developer", "system");
  }
  applyCatalogTransportOptions(body, capabilities);
  applyGeminiOpenAIParameters(body, model);
  return body;
}

const THINKING_BY_API: Record<WireApi, (body: Payload, plan: RequestPlan) => void> = {
  "openai-completions": (body, { model, capabilities, level }) => {
    if (capabilities.catalog) completionsCatalogParameters(body, model, capabilities, level);
    else completionsProviderParameters(body, model, level);
  },
  "openai-responses": (body, plan) => {
    if (!sendsThinking(plan)) return;
    body.reasoning =
      plan.level === "off"
        ? { effort: plan.capabilities.thinkingLevelMap.off ?? "none" }
        : { effort: plan.level, summary: "auto" };
  },
  "anthropic-messages": (body, plan) => {
    if (!sendsThinking(plan)) return;
    anthropicThinkingParameters(body, { ...plan, model: underCatalogId(plan) });
  },
  "google-generative-ai": (body, plan) => {
    if (sendsThinking(plan)) googleThinkingParameters(body, underCatalogId(plan), plan.level);
  },
};

/** A model that never thinks is told nothing, and one that always does is never told "off". */
function sendsThinking({ capabilities, level }: RequestPlan): boolean {
  return capabilities.reasoning && (level !== "off" || !alwaysThinks(capabilities));
}

/** A model's family is told by its id, which a gateway may have wrapped in names of its own. */
function underCatalogId({ model, capabilities }: RequestPlan): CustomModelConfig {
  return { ...model, modelId: capabilities.catalog?.id ?? model.modelId };
}
