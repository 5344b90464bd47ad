import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { parse, type RecordOf, rules, safeParse } from "@/domain/core/schema";
import {
  CUSTOM_MODEL_ID_PATTERN,
  type CustomModelConfig,
  customModelConfigSchema,
} from "@/domain/models/settings";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import type { SyncItem } from "@/domain/sync/item";

const SYNC_MODEL_FILE = "quillmere.json";
export const SYNC_MODEL_SECRET_FILE = "secret.json";
/** A model with a longer key stays on its device. */
export const SYNC_MODEL_KEY_MAX_LENGTH = 1024;
/** Models of the official service have other ids: every device gets them from there. */
const SYNC_MODEL_ID_PATTERN = CUSTOM_MODEL_ID_PATTERN;

const { managed: _, ...ownFields } = customModelConfigSchema.entries;

/** The author's own model, as it travels between devices. */
export const syncModelConfigSchema = v.pipe(
  v.strictObject({
    ...ownFields,
    id: v.pipe(v.string(), v.regex(SYNC_MODEL_ID_PATTERN)),
    contextWindow: v.exactOptional(wholeNumberSchema(1024, 10_000_000)),
    maxTokens: v.exactOptional(wholeNumberSchema(1, 2_000_000)),
  }),
  rules((model, report) => {
    const { contextWindow, maxTokens } = model;
    if (!safeParse(customModelConfigSchema, model).success) report([], "模型配置不一致");
    if ((contextWindow === undefined) !== (maxTokens === undefined)) {
      report([], "上下文窗口与最大输出必须同时设置");
    } else if (
      contextWindow !== undefined &&
      maxTokens !== undefined &&
      maxTokens > contextWindow
    ) {
      report(["maxTokens"], "最大输出不能超过上下文窗口");
    }
  }),
);
export type SyncModelConfig = RecordOf<typeof syncModelConfigSchema>;

const configFileSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: v.literal("quillmere.model-config"),
  model: syncModelConfigSchema,
});

const secretFileSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: v.literal("quillmere.model-secret"),
  apiKey: textSchema(1, SYNC_MODEL_KEY_MAX_LENGTH),
});

/** Null for a model that stays on its device. */
export function syncedModelOf(model: CustomModelConfig | null): SyncModelConfig | null {
  if (model === null || model.managed !== undefined) return null;
  const result = safeParse(syncModelConfigSchema, model);
  return result.success ? result.output : null;
}

export function syncModelConfigItem(model: SyncModelConfig, apiKey = ""): SyncItem {
  const config = { schemaVersion: 1, kind: "quillmere.model-config", model };
  const secret = { schemaVersion: 1, kind: "quillmere.model-secret", apiKey };
  return {
    kind: "model-config",
    id: model.id,
    title: model.label,
    files: {
      [SYNC_MODEL_FILE]: stableSyncJson(config),
      ...(apiKey !== "" && { [SYNC_MODEL_SECRET_FILE]: stableSyncJson(secret) }),
    },
  };
}

export function parseSyncModelEntry({ kind, id, files }: SyncItem): {
  readonly model: SyncModelConfig;
  readonly apiKey?: string;
} {
  const { [SYNC_MODEL_FILE]: config, [SYNC_MODEL_SECRET_FILE]: secret, ...others } = files;
  if (kind !== "model-config" || config === undefined || Object.keys(others).length > 0) {
    throw unsupported();
  }
  const { model } = parse(configFileSchema, JSON.parse(config));
  if (model.id !== id) throw unsupported();
  if (secret === undefined) return { model };
  return { model, apiKey: parse(secretFileSchema, JSON.parse(secret)).apiKey };
}

/** Where the model's requests go; null for an item that is no readable model. */
export function syncModelAddress(item: SyncItem | null): string | null {
  if (item?.kind !== "model-config") return null;
  try {
    return parse(configFileSchema, JSON.parse(item.files[SYNC_MODEL_FILE] ?? "")).model.baseUrl;
  } catch {
    return null; // it is refused before it is written
  }
}

function unsupported(): QuillmereError {
  return new QuillmereError("storage", "模型配置格式不受支持。");
}
