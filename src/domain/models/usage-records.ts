import * as v from "valibot";
import {
  textSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { type RecordOf, safeParse } from "@/domain/core/schema";
import type { CustomModelConfig } from "./settings";

export const usageCountSchema = wholeNumberSchema(0);

export const modelUsageTokensSchema = v.strictObject({
  input: usageCountSchema,
  output: usageCountSchema,
  cacheRead: usageCountSchema,
  cacheWrite: usageCountSchema,
  // As the call reported it, which need not be the sum of the others.
  total: usageCountSchema,
});

export const modelUsageModelSchema = v.strictObject({
  configId: textSchema(1, 120),
  label: textSchema(1, 200),
  provider: textSchema(1, 120),
  modelId: textSchema(1, 240),
});
export type ModelUsageModel = RecordOf<typeof modelUsageModelSchema>;

/** The feature that made a call. */
export const modelUsageModuleSchema = v.picklist([
  "writing",
  "skill-library",
  "material-library",
  "team-draft",
  "model-test",
  "short-analysis",
]);
export type ModelUsageModule = RecordOf<typeof modelUsageModuleSchema>;

/** One model call. */
export const modelUsageRecordSchema = v.strictObject({
  id: textSchema(1, 512),
  occurredAt: workspaceTimestampSchema,
  model: modelUsageModelSchema,
  module: modelUsageModuleSchema,
  actor: v.picklist(["main", "subagent", "connection-test"]),
  status: v.picklist(["completed", "failed", "cancelled"]),
  tokens: modelUsageTokensSchema,
});
export type ModelUsageRecord = RecordOf<typeof modelUsageRecordSchema>;

/** What those who call a model need of the usage ledger. */
export interface ModelUsageRecorder {
  record(record: ModelUsageRecord): Promise<void>;
}

/** What is read of a finished assistant message. */
export interface ObservedMessage {
  readonly usage: Readonly<
    Record<"input" | "output" | "cacheRead" | "cacheWrite" | "totalTokens", number>
  >;
  readonly stopReason: string;
}

export type ObservedModel = Pick<CustomModelConfig, "id" | "label" | "provider" | "modelId">;

/** The record of a finished call; none when its counts or the given fields are not valid. */
export function modelUsageObservation(
  { usage, stopReason }: ObservedMessage,
  model: ObservedModel,
  meta: Pick<ModelUsageRecord, "id" | "occurredAt" | "module" | "actor">,
): ModelUsageRecord | undefined {
  const { input, output, cacheRead, cacheWrite, totalTokens } = usage;
  const record = safeParse(modelUsageRecordSchema, {
    ...meta,
    model: modelUsageModel(model),
    status: usageStatus(stopReason),
    tokens: { input, output, cacheRead, cacheWrite, total: totalTokens },
  });
  return record.success ? record.output : undefined;
}

export function modelUsageModel({ id, label, provider, modelId }: ObservedModel): ModelUsageModel {
  return { configId: id, label, provider, modelId };
}

/** Neither waits nor fails: statistics must never disturb a run. */
export function recordModelUsage(
  ledger: ModelUsageRecorder | undefined,
  record: ModelUsageRecord | undefined,
): void {
  if (!ledger || !record) return;
  const write = async () => ledger.record(record);
  write().catch(() => {
    // The ledger keeps what it could not write, and the usage screen shows the failure.
  });
}

export function usageStatus(stopReason: string): ModelUsageRecord["status"] {
  if (stopReason === "aborted") return "cancelled";
  return stopReason === "error" ? "failed" : "completed";
}
