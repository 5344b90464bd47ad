// What the models of the free catalog and of the official site have in common.
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import {
  type CustomModelConfig,
  customModelConfigSchema,
  MANAGED_ID_PREFIX,
  MODEL_ID_MAX_LENGTH,
  type ModelSettings,
} from "@/domain/models/settings";
import { parseAnswer } from "@/domain/official/protocol";

export type ManagedSource = keyof typeof MANAGED_ID_PREFIX;

/** What the service offers now. */
export interface ManagedCatalog {
  readonly models: readonly CustomModelConfig[];
  /** The API keys, by the id of the configuration. */
  readonly credentials: ReadonlyMap<string, string>;
}

export const INVALID_CATALOG = "模型目录格式无效，请稍后刷新。";
export const DEFAULT_TEMPERATURES = [0.1, 0.7, 1] as const;

export function managedModels(
  { models }: ModelSettings,
  source: ManagedSource,
): readonly CustomModelConfig[] {
  return models.filter(({ managed }) => managed?.source === source);
}

/** Whether the author can switch it on. */
export function isUsable({ managed }: CustomModelConfig): boolean {
  return managed?.available === true && managed.retired !== true;
}

/** The id also names an entry of the key store, so a name that can't stand there is hashed. */
export function managedModelId(source: ManagedSource, name: string): string {
  const prefix = MANAGED_ID_PREFIX[source];
  const fits = /^[A-Za-z0-9._-]+$/.test(name) && prefix.length + name.length <= MODEL_ID_MAX_LENGTH;
  return prefix + (fits ? name : sha256Hex(utf8Encode(name)).slice(0, 32));
}

/** Undefined fields are left out. */
export function parseManagedConfig(fields: object, managed: object): CustomModelConfig {
  const config = { ...definedFields(fields), managed: definedFields(managed) };
  return parseAnswer(customModelConfigSchema, config, INVALID_CATALOG);
}

function definedFields(record: object): object {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));
}
