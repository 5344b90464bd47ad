// Chat Completions for a model that no catalog knows: the provider id decides the dialect.
import type { Payload } from "@/agent/transport/stream/model-api";
import { QuillmereError } from "@/domain/core/app-error";
import type { CustomModelConfig } from "@/domain/models/settings";
import { moveTokenLimit, renameRole } from "./body-edits";
import { thinkingBudget } from "./thinking-levels";

/** The fields that switch thinking on and off. */
interface Dialect {
  readonly on: (level: string, modelId: string) => Payload;
  readonly off: () => Payload;
}

const EFFORT: Dialect = { on: (level) => ({ reasoning_effort: level }), off: () => ({}) };

const SWITCH: Dialect = {
  on: () => ({ thinking: { type: "enabled" } }),
  off: () => ({ thinking: { type: "disabled" } }),
};

const DIALECTS: ReadonlyMap<string, Dialect> = new Map(
  Object.entries<Dialect>({
    dashscope: {
      on: (level) => ({ enable_thinking: true, thinking_budget: thinkingBudget(level) }),
      off: () => ({ enable_thinking: false }),
    },
    deepseek: {
      on: (level, modelId) => ({
        ...SWITCH.on(level, modelId),
        ...(modelId.includes("deepseek-v4") && {
          reasoning_effort: level === "xhigh" || level === "max" ? "max" : "high",
        }),
      }),
      off: SWITCH.off,
    },
    zhipu: SWITCH,
    "zai-coding-cn": SWITCH,
    moonshot: SWITCH,
    "minimax-codeplan": {
      on: () => ({ reasoning_split: true }),
      off: () => {
        throw new QuillmereError("configuration", "MiniMax 推理模型不能关闭思考，请启用思考模式。");
      },
    },
  }),
);

export function completionsProviderParameters(
  body: Payload,
  { provider, modelId }: CustomModelConfig,
  level: string,
): void {
  const dialect = DIALECTS.get(provider) ?? EFFORT;
  Object.assign(body, level === "off" ? dialect.off() : dialect.on(level, modelId));
  if (provider !== "openai") return;
  if (level !== "off") renameRole(body, "system", "developer");
  moveTokenLimit(body, "max_tokens", "max_completion_tokens");
}
