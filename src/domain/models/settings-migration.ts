import * as v from "valibot";
import { nonEmptyTextSchema, trimmedTextSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import { parse, parseStored, type RecordOf } from "@/domain/core/schema";
import {
  BUILT_IN_REASONING_LEVELS,
  type CustomModelConfig,
  DEFAULT_MODEL_SETTINGS,
  MODEL_SETTINGS_SCHEMA_VERSION,
  type ModelSettings,
  modelConfigIdSchema,
  modelSettingsSchema,
  TemperatureSchema,
} from "./settings";

/** The id of the only model that the first editions knew. */
export const LEGACY_MODEL_CONFIG_ID = "00000000-0000-4000-8000-000000000001";

const addressSchema = v.pipe(v.string(), v.url());
const temperatureSchema = v.exactOptional(TemperatureSchema);

const legacyCustomModelConfigV2Schema = v.strictObject({
  id: modelConfigIdSchema,
  label: trimmedTextSchema(1, 80),
  provider: trimmedTextSchema(1, 80),
  baseUrl: addressSchema,
  modelId: trimmedTextSchema(1, 200),
  temperature: temperatureSchema,
});

const legacyModelSettingsV2Schema = v.strictObject({
  schemaVersion: v.literal(2),
  models: v.pipe(v.array(legacyCustomModelConfigV2Schema), v.maxLength(100)),
  defaultModelId: v.string(),
});

const legacyModelConfigSchema = v.strictObject({
  schemaVersion: v.literal(1),
  provider: nonEmptyTextSchema,
  baseUrl: addressSchema,
  modelId: v.string(),
  temperature: temperatureSchema,
});

/** Migrates stored model settings of any version to the current one. */
export function migrateStoredModelSettings(stored: unknown): ModelSettings {
  return parseStored(
    [
      modelSettingsSchema,
      v.pipe(
        legacyModelSettingsV2Schema,
        v.transform((settings) => fromVersion2(settings)),
      ),
      v.pipe(
        legacyModelConfigSchema,
        v.transform((model) => fromVersion1(model)),
      ),
    ],
    withoutWritingAgentMode(stored),
  );
}

/** Early files of version 3 stored a tool-call mode for each model; it is dropped. */
function withoutWritingAgentMode(stored: unknown): unknown {
  if (!isRecord(stored) || stored.schemaVersion !== 3 || !Array.isArray(stored.models))
    return stored;
  return { ...stored, models: stored.models.map(withoutMode) };
}

function withoutMode(model: unknown): unknown {
  if (!isRecord(model)) return model;
  const { writingAgentMode, ...rest } = model;
  return writingAgentMode === "tools" || writingAgentMode === "text" ? rest : model;
}

function fromVersion2(stored: RecordOf<typeof legacyModelSettingsV2Schema>): ModelSettings {
  return parse(modelSettingsSchema, {
    schemaVersion: MODEL_SETTINGS_SCHEMA_VERSION,
    models: stored.models.map(migrateLegacyModel),
    defaultModelId: stored.defaultModelId,
  });
}

function fromVersion1(stored: RecordOf<typeof legacyModelConfigSchema>): ModelSettings {
  if (stored.modelId.trim() === "") return DEFAULT_MODEL_SETTINGS;
  const model = migrateLegacyModel({
    ...stored,
    id: LEGACY_MODEL_CONFIG_ID,
    label: stored.modelId,
  });
  return parse(modelSettingsSchema, {
    schemaVersion: MODEL_SETTINGS_SCHEMA_VERSION,
    models: [model],
    defaultModelId: LEGACY_MODEL_CONFIG_ID,
  });
}

export type LegacyModel = Pick<
  RecordOf<typeof legacyCustomModelConfigV2Schema>,
  "id" | "label" | "modelId" | "baseUrl" | "temperature"
>;

/** Earlier versions used one wire API for every provider, and had no thinking levels. */
export function migrateLegacyModel(model: LegacyModel): CustomModelConfig {
  return {
    id: model.id,
    label: model.label.trim(),
    provider: "openai",
    modelId: model.modelId.trim(),
    api: "openai-completions",
    baseUrl: model.baseUrl.trim().replace(/\/+$/, ""),
    reasoning: false,
    defaultThinkingLevel: "off",
    thinkingLevelOptions: BUILT_IN_REASONING_LEVELS,
    temperatureOptions: temperaturesAround(model.temperature),
  };
}

/** The temperature that the author had set, between a lower and a higher one. */
function temperaturesAround(temperature = 0.7): CustomModelConfig["temperatureOptions"] {
  return [temperature === 0.1 ? 0 : 0.1, temperature, temperature === 1 ? 1.5 : 1];
}
