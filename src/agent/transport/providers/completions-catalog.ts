// Chat Completions for a model that a catalog knows: its switches, over its provider's defaults.
import { record } from "@/agent/transport/http/json-values";
import type { Payload } from "@/agent/transport/stream/model-api";
import { alwaysThinks, type ModelCapabilities } from "@/domain/models/capabilities";
import type { ModelCompat } from "@/domain/models/catalog/schema";
import type { CustomModelConfig } from "@/domain/models/settings";
import { mapEntries, moveTokenLimit, renameRole } from "./body-edits";

const OPENAI_COMPAT = {
  supportsReasoningEffort: true,
  supportsDeveloperRole: true,
  maxTokensField: "max_completion_tokens",
  requiresReasoningContentOnAssistantMessages: false,
  thinkingFormat: "openai",
};

/** A server that speaks the API as it was before reasoning models. */
const OLDER_API = {
  supportsReasoningEffort: false,
  supportsDeveloperRole: false,
  maxTokensField: "max_tokens",
};

/** Where a provider differs from OpenAI. */
const PROVIDER_COMPAT: ReadonlyMap<string, ModelCompat> = new Map(
  Object.entries({
    deepseek: {
      ...OLDER_API,
      supportsReasoningEffort: true,
      requiresReasoningContentOnAssistantMessages: true,
      thinkingFormat: "deepseek",
    },
    zai: { ...OLDER_API, thinkingFormat: "zai" },
    "zai-coding-cn": { ...OLDER_API, thinkingFormat: "zai" },
    together: { ...OLDER_API, thinkingFormat: "together" },
    "ant-ling": { ...OLDER_API, thinkingFormat: "ant-ling" },
    moonshotai: OLDER_API,
    "moonshotai-cn": OLDER_API,
    "cloudflare-ai-gateway": OLDER_API,
    nvidia: OLDER_API,
    xai: { supportsReasoningEffort: false, supportsDeveloperRole: false },
    cerebras: { supportsDeveloperRole: false },
    opencode: { supportsDeveloperRole: false },
    "cloudflare-workers-ai": { supportsDeveloperRole: false },
    openrouter: { thinkingFormat: "openrouter" },
  }),
);

/** These providers take their own format for every model, whatever its entry says. */
const PROVIDER_FORMATS: ReadonlyMap<string, string> = new Map([
  ["qwen", "qwen"],
  ["dashscope", "qwen"],
  ["zai", "zai"],
  ["zhipu", "zai"],
  ["zai-coding-cn", "zai"],
]);

interface Thinking {
  readonly level: string;
  /** The `reasoning_effort` field, or nothing for a server that doesn't take it. */
  readonly effort: Payload;
  /** The catalog's word for "off"; null for a model that always thinks. */
  readonly offValue: string | null | undefined;
  readonly compat: ModelCompat;
}

/** The fields that switch thinking on and off. */
interface Format {
  readonly on: (thinking: Thinking) => Payload;
  readonly off: (thinking: Thinking) => Payload;
}

const FORMATS: ReadonlyMap<unknown, Format> = new Map(
  Object.entries<Format>({
    deepseek: {
      on: ({ effort }) => ({ thinking: { type: "enabled" }, ...effort }),
      off: ifSwitchable(() => ({ thinking: { type: "disabled" } })),
    },
    zai: {
      on: ({ effort }) => ({ thinking: { type: "enabled", clear_thinking: false }, ...effort }),
      off: () => ({ thinking: { type: "disabled" } }),
    },
    qwen: {
      on: ({ effort }) => ({ enable_thinking: true, ...effort }),
      off: ifSwitchable(() => ({ enable_thinking: false })),
    },
    openrouter: {
      on: ({ level }) => ({ reasoning: { effort: level } }),
      off: ifSwitchable(({ offValue }) => ({ reasoning: { effort: offValue ?? "none" } })),
    },
    "ant-ling": { on: ({ level }) => ({ reasoning: { effort: level } }), off: () => ({}) },
    together: {
      on: ({ effort }) => ({ reasoning: { enabled: true }, ...effort }),
      off: ifSwitchable(() => ({ reasoning: { enabled: false } })),
    },
    baseten: {
      on: ({ compat, effort }) => ({ ...chatTemplateField(compat, true), ...effort }),
      off: ({ compat }) => chatTemplateField(compat, false),
    },
  }),
);

const OPENAI_FORMAT: Format = {
  on: ({ level, compat }) => effortField(compat, level),
  off: ({ offValue, compat }) => (offValue == null ? {} : effortField(compat, offValue)),
};

export function completionsCatalogParameters(
  body: Payload,
  model: CustomModelConfig,
  capabilities: ModelCapabilities,
  requestedLevel: string,
): void {
  const provider = model.provider.toLowerCase();
  const compat = { ...providerCompat(provider, model.modelId), ...capabilities.compat };
  const formatName = PROVIDER_FORMATS.get(provider) ?? compat.thinkingFormat;
  const needsLevel = formatName === "zai" && alwaysThinks(capabilities);
  const level = needsLevel && requestedLevel === "off" ? "low" : requestedLevel;

  if (capabilities.reasoning) {
    const format = FORMATS.get(formatName) ?? OPENAI_FORMAT;
    const offValue = capabilities.thinkingLevelMap.off;
    const thinking = { level, effort: effortField(compat, level), offValue, compat };
    Object.assign(body, level === "off" ? format.off(thinking) : format.on(thinking));
  }
  if (compat.maxTokensField === "max_completion_tokens") {
    moveTokenLimit(body, "max_tokens", "max_completion_tokens");
  }

  const supportsDeveloperRole = model.supportsDeveloperRole ?? compat.supportsDeveloperRole;
  if (supportsDeveloperRole === false) renameRole(body, "developer", "system");
  else if (level !== "off") renameRole(body, "system", "developer");

  if (compat.requiresReasoningContentOnAssistantMessages === true) {
    mapEntries(body, "messages", (message) =>
      message.role === "assistant"
        ? { ...message, reasoning_content: message.reasoning_content ?? "" }
        : message,
    );
  }
}

function providerCompat(provider: string, modelId: string): ModelCompat {
  const compat = { ...OPENAI_COMPAT, ...PROVIDER_COMPAT.get(provider) };
  if (provider !== "openrouter") return compat;
  // It passes the role on to whoever serves the model.
  return { ...compat, supportsDeveloperRole: /^(?:anthropic|openai)\//.test(modelId) };
}

function effortField(compat: ModelCompat, effort: string): Payload {
  return compat.supportsReasoningEffort === false ? {} : { reasoning_effort: effort };
}

function ifSwitchable(off: Format["off"]): Format["off"] {
  return (thinking) => (thinking.offValue === null ? {} : off(thinking));
}

function chatTemplateField({ chatTemplateArgs }: ModelCompat, enabled: boolean): Payload {
  const fill = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(fill);
    if (typeof value !== "object" || value === null) return value;
    if (record(value).$var === "thinking.enabled") return enabled;
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, fill(inner)]));
  };
  return chatTemplateArgs === undefined ? {} : { chat_template_args: fill(chatTemplateArgs) };
}
