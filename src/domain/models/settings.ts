import * as v from "valibot";
import { trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";

export const MODEL_SETTINGS_SCHEMA_VERSION = 3;

export const SUPPORTED_MODEL_APIS = [
  "openai-completions",
  "openai-responses",
  "anthropic-messages",
  "google-generative-ai",
] as const;
export type WireApi = (typeof SUPPORTED_MODEL_APIS)[number];

export const BUILT_IN_REASONING_LEVELS = [
  "minimal",
  "low",
  "medium",
  "high",
  "xhigh",
  "max",
] as const;
export type BuiltInReasoningLevel = (typeof BUILT_IN_REASONING_LEVELS)[number];
const BUILT_IN_LEVELS: ReadonlySet<string> = new Set(BUILT_IN_REASONING_LEVELS);

export function isBuiltInReasoningLevel(level: string): level is BuiltInReasoningLevel {
  return BUILT_IN_LEVELS.has(level);
}

/** How long a model thinks: a built-in level, or one of the provider's own. */
export const reasoningLevelSchema = v.pipe(
  trimmedTextSchema(1, 64),
  v.regex(/^[A-Za-z0-9][A-Za-z0-9._-]*$/),
  v.notValue("off"),
);
export const ThinkingLevelSchema = v.union([v.literal("off"), reasoningLevelSchema]);

/** What the author can choose from: the built-in levels and at most one other. */
export const thinkingLevelOptionsSchema = v.pipe(
  v.array(reasoningLevelSchema),
  v.minLength(1),
  v.maxLength(BUILT_IN_REASONING_LEVELS.length + 1),
  rules((levels, report) => {
    if (!areDistinct(levels)) report([], "思考等级选项不能重复");
    if (levels.filter((level) => !isBuiltInReasoningLevel(level)).length > 1) {
      report([], "最多只能配置一个自定义思考等级");
    }
  }),
);

export const TemperatureSchema = v.pipe(v.number(), v.minValue(0), v.maxValue(2));

export const temperatureOptionsSchema = v.pipe(
  v.strictTuple([TemperatureSchema, TemperatureSchema, TemperatureSchema]),
  v.check((options) => areDistinct(options), "温度选项不能重复"),
);

/** An id that the author's own models have. */
export const CUSTOM_MODEL_ID_PATTERN = /^(?!quillmere-)[A-Za-z0-9_-]{1,120}$/;
const MANAGED_MODEL_ID = /^quillmere-(?:free|site-official)-[A-Za-z0-9._-]+$/;
export const MODEL_ID_MAX_LENGTH = 120;
/** The author's own and the official service's together. */
export const MAX_MODELS = 100;

export const modelConfigIdSchema = v.pipe(
  v.string(),
  v.maxLength(MODEL_ID_MAX_LENGTH),
  v.check(
    (id) => CUSTOM_MODEL_ID_PATTERN.test(id) || MANAGED_MODEL_ID.test(id),
    "Expected the id of a model.",
  ),
);

export const priceSchema = v.pipe(v.number(), v.finite(), v.minValue(0));

/** What only the models of the official service have. */
const managedModelSchema = v.strictObject({
  source: v.picklist(["free", "site"]),
  enabled: v.boolean(), // by the author
  available: v.boolean(), // at the service, now
  retired: v.exactOptional(v.boolean()),
  // Prices for a million tokens.
  input: v.exactOptional(priceSchema),
  output: v.exactOptional(priceSchema),
  cache: v.exactOptional(priceSchema),
});

export const MANAGED_ID_PREFIX = { free: "quillmere-free-", site: "quillmere-site-official-" };

/** A model that agents can run with. Its API key is kept in the device's key store, by its id. */
export const customModelConfigSchema = v.pipe(
  v.strictObject({
    id: modelConfigIdSchema,
    label: trimmedTextSchema(1, 120),
    provider: trimmedTextSchema(1, 120),
    modelId: trimmedTextSchema(1, 240),
    api: v.picklist(SUPPORTED_MODEL_APIS),
    baseUrl: v.pipe(v.string(), v.maxLength(2000)),
    toolSchemaProfile: v.exactOptional(v.picklist(["native", "portable"])),
    reasoning: v.boolean(),
    defaultThinkingLevel: ThinkingLevelSchema,
    thinkingLevelOptions: thinkingLevelOptionsSchema,
    temperatureOptions: temperatureOptionsSchema,
    managed: v.exactOptional(managedModelSchema),
    // Sent to the provider in place of `modelId`.
    requestModelId: v.exactOptional(trimmedTextSchema(1, 240)),
    supportsDeveloperRole: v.exactOptional(v.boolean()),
    contextWindow: v.exactOptional(wholeNumberSchema(1)),
    maxTokens: v.exactOptional(wholeNumberSchema(1)),
  }),
  rules(({ id, managed, baseUrl, reasoning, defaultThinkingLevel, ...model }, report) => {
    const ownId = managed
      ? id.startsWith(MANAGED_ID_PREFIX[managed.source])
      : !id.startsWith("quillmere-");
    if (!ownId) report([], "托管模型来源与 ID 不一致");
    if (baseUrl !== "" && !isPlainHttpAddress(baseUrl)) {
      report(["baseUrl"], "API 地址必须是无内嵌凭据的 HTTP(S) 地址");
    }
    if (!reasoning && defaultThinkingLevel !== "off") {
      report(["defaultThinkingLevel"], "不思考模式的默认思考等级必须关闭");
    }
    if (reasoning && !model.thinkingLevelOptions.includes(defaultThinkingLevel)) {
      report(["defaultThinkingLevel"], "默认思考等级必须属于已选选项");
    }
  }),
);
export type CustomModelConfig = RecordOf<typeof customModelConfigSchema>;

/** Credentials in an address would be stored in the clear and shown. */
function isPlainHttpAddress(address: string): boolean {
  try {
    const { protocol, username, password } = new URL(address);
    return /^https?:$/.test(protocol) && username === "" && password === "";
  } catch {
    return false; // no address at all
  }
}

/** Whether an author can run agents with a model. */
export function isSelectableModel({ managed }: Pick<CustomModelConfig, "managed">): boolean {
  return (
    managed === undefined || (managed.enabled && managed.available && managed.retired !== true)
  );
}

export const modelSettingsSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(MODEL_SETTINGS_SCHEMA_VERSION),
    // In the author's order.
    models: v.pipe(v.array(customModelConfigSchema), v.maxLength(MAX_MODELS)),
    // Empty while there is no model to select.
    defaultModelId: v.string(),
  }),
  rules(({ models, defaultModelId }, report) => {
    if (!areDistinct(models.map(({ id }) => id))) {
      report(["models"], "模型配置 ID 必须唯一");
    }
    const selectable = models.filter(isSelectableModel);
    const defaultFits =
      selectable.length === 0
        ? defaultModelId === ""
        : selectable.some(({ id }) => id === defaultModelId);
    if (!defaultFits) report(["defaultModelId"], "默认模型必须存在");
  }),
);
export type ModelSettings = RecordOf<typeof modelSettingsSchema>;

export const DEFAULT_MODEL_SETTINGS: ModelSettings = {
  schemaVersion: MODEL_SETTINGS_SCHEMA_VERSION,
  models: [],
  defaultModelId: "",
};

export function findModelConfig(
  settings: ModelSettings,
  id: string,
): CustomModelConfig | undefined {
  return settings.models.find((model) => model.id === id);
}

/** The preferred model if it can be selected, else the default one, else the first; or "". */
export function selectAvailableModelId(
  { models, defaultModelId }: ModelSettings,
  preferredId = "",
): string {
  const ids = models.filter(isSelectableModel).map(({ id }) => id);
  return [preferredId, defaultModelId].find((id) => ids.includes(id)) ?? ids[0] ?? "";
}
