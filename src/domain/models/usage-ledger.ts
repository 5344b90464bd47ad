import * as v from "valibot";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { parse, type RecordOf } from "@/domain/core/schema";
import {
  type ModelUsageModel,
  type ModelUsageRecord,
  modelUsageModelSchema,
  modelUsageModuleSchema,
  modelUsageRecordSchema,
  modelUsageTokensSchema,
  usageCountSchema,
} from "./usage-records";

const MAX_RECENT_RECORDS = 50;
const MAX_RECENT_IDS = 500;

const totalsSchema = v.strictObject({
  ...modelUsageTokensSchema.entries,
  requests: usageCountSchema,
});
export type ModelUsageTotals = RecordOf<typeof totalsSchema>;

/** What one model used for one feature on one day of the local calendar. */
const dayRowSchema = v.strictObject({
  day: v.pipe(v.string(), v.regex(/^\d{4}-\d{2}-\d{2}$/)),
  model: modelUsageModelSchema,
  module: modelUsageModuleSchema,
  totals: totalsSchema,
  lastUsedAt: workspaceTimestampSchema,
});
export type ModelUsageDayRow = RecordOf<typeof dayRowSchema>;

export const modelUsageLedgerSchema = v.strictObject({
  schemaVersion: v.literal(1),
  days: v.array(dayRowSchema),
  // Both newest first. The ids keep a repeated write from counting a call twice.
  recent: v.pipe(v.array(modelUsageRecordSchema), v.maxLength(MAX_RECENT_RECORDS)),
  recentIds: v.pipe(v.array(modelUsageRecordSchema.entries.id), v.maxLength(MAX_RECENT_IDS)),
});
export type ModelUsageLedger = RecordOf<typeof modelUsageLedgerSchema>;

export const ZERO_USAGE: ModelUsageTotals = {
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  total: 0,
  requests: 0,
};

export function emptyModelUsageLedger(): ModelUsageLedger {
  return { schemaVersion: 1, days: [], recent: [], recentIds: [] };
}

/** Validates the record and the row that it changes, so a valid ledger stays valid. */
export function addModelUsage(ledger: ModelUsageLedger, added: ModelUsageRecord): ModelUsageLedger {
  const record = parse(modelUsageRecordSchema, added);
  if (ledger.recentIds.includes(record.id)) return ledger;
  return {
    ...ledger,
    days: withRecord(ledger.days, record),
    recent: [record, ...ledger.recent].slice(0, MAX_RECENT_RECORDS),
    recentIds: [record.id, ...ledger.recentIds].slice(0, MAX_RECENT_IDS),
  };
}

function withRecord(
  rows: readonly ModelUsageDayRow[],
  { occurredAt, model, module, tokens }: ModelUsageRecord,
): readonly ModelUsageDayRow[] {
  const day = localDay(new Date(occurredAt));
  const totals = { ...tokens, requests: 1 };
  const identity = modelIdentity(model);
  // Today's rows are the last ones.
  const index = rows.findLastIndex(
    (row) => row.day === day && row.module === module && modelIdentity(row.model) === identity,
  );
  const row = rows[index];
  if (!row)
    return [...rows, parse(dayRowSchema, { day, model, module, totals, lastUsedAt: occurredAt })];
  return rows.with(
    index,
    parse(dayRowSchema, {
      ...row,
      totals: addTotals(row.totals, totals),
      lastUsedAt: occurredAt > row.lastUsedAt ? occurredAt : row.lastUsedAt,
    }),
  );
}

/** Without the label, so that renaming a model does not split its usage. */
export function modelIdentity({ configId, provider, modelId }: ModelUsageModel): string {
  return `${configId}\0${provider}\0${modelId}`;
}

/** A provider may report absurd counts. No sum grows beyond what the ledger can hold. */
export function addTotals(a: ModelUsageTotals, b: ModelUsageTotals): ModelUsageTotals {
  const sum = (field: keyof ModelUsageTotals) =>
    Math.min(a[field] + b[field], Number.MAX_SAFE_INTEGER);
  return {
    input: sum("input"),
    output: sum("output"),
    cacheRead: sum("cacheRead"),
    cacheWrite: sum("cacheWrite"),
    total: sum("total"),
    requests: sum("requests"),
  };
}

/** YYYY-MM-DD in the device's time zone. */
export function localDay(time: Date): string {
  const padded = (value: number, digits: number) => String(value).padStart(digits, "0");
  return `${padded(time.getFullYear(), 4)}-${padded(time.getMonth() + 1, 2)}-${padded(time.getDate(), 2)}`;
}
