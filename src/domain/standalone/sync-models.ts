/*
 * Turns a custom model's settings into their sync form, dropping `managed` before the schema
 * checks the rest.
 */
import { parse } from "@/domain/core/schema";
import type { CustomModelConfig } from "@/domain/models/settings";
import { type SyncModelConfig, syncModelConfigSchema } from "@/domain/sync/models/item";

export function toSyncModelConfig({ managed: _, ...model }: CustomModelConfig): SyncModelConfig {
  return parse(syncModelConfigSchema, model);
}
