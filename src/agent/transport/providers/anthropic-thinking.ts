import type { Payload } from "@/agent/transport/stream/model-api";
import { QuillmereError } from "@/domain/core/app-error";
import type { ModelCapabilities } from "@/domain/models/capabilities";
import type { CustomModelConfig } from "@/domain/models/settings";
import { thinkingBudget } from "./thinking-levels";

interface AnthropicRequest {
  readonly model: CustomModelConfig;
  readonly capabilities: ModelCapabilities;
  readonly level: string;
  readonly maxTokens: number;
}

/** These take an effort and choose their own budget. */
const ADAPTIVE_MODEL =
  /claude-(?:(?:opus|sonnet)-4[-.][6-9]|(?:opus|sonnet|fable|mythos)-5|mythos-preview)/i;
const SUMMARIZING_MODEL =
  /^claude-(?:(?:opus|sonnet|haiku|fable|mythos)-[45](?:[-.]|$)|mythos-preview(?:-|$))/i;

const ADAPTIVE_EFFORTS: ReadonlyMap<string, string> = new Map([
  ["minimal", "low"],
  ["xhigh", "high"],
]);

/** Thinking counts towards `max_tokens`; this much is kept for the answer. */
const ANSWER_TOKENS = 1024;
const MIN_BUDGET_TOKENS = 1024;
const DEFAULT_MAX_TOKENS = 8192;

export function anthropicThinkingParameters(body: Payload, request: AnthropicRequest): void {
  const { model, capabilities, level, maxTokens } = request;
  if (level === "off") {
    body.thinking = { type: "disabled" };
    return;
  }
  delete body.temperature;
  const display = hasAnthropicThinkingSummary(model) && { display: "summarized" };

  if (capabilities.compat.forceAdaptiveThinking === true || ADAPTIVE_MODEL.test(model.modelId)) {
    body.thinking = { type: "adaptive", ...display };
    body.output_config = { effort: ADAPTIVE_EFFORTS.get(level) ?? level };
    return;
  }

  const budget = Math.min(thinkingBudget(level), maxTokens - ANSWER_TOKENS);
  if (budget < MIN_BUDGET_TOKENS) {
    throw new QuillmereError("configuration", "当前输出上限不足以容纳思考和正文，请提高输出上限。");
  }
  const limit = typeof body.max_tokens === "number" ? body.max_tokens : DEFAULT_MAX_TOKENS;
  body.thinking = { type: "enabled", budget_tokens: budget, ...display };
  body.max_tokens = Math.max(limit, budget + ANSWER_TOKENS);
}

/** Whether the model can be asked for a readable summary of its thinking. */
function hasAnthropicThinkingSummary({
  api,
  modelId,
}: Pick<CustomModelConfig, "api" | "modelId">): boolean {
  return api === "anthropic-messages" && SUMMARIZING_MODEL.test(modelId);
}
