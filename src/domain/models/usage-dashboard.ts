/*
 * Turns the usage ledger into the figures shown for one time range. The range becomes a first day,
 * written like the ledger's day keys, and rows and recent records from before it are left out.
 * Totals, trend and modules are summed from the rows that remain. Models are built from the
 * unfiltered rows and joined with the configured ones, so a configured model keeps its last use
 * even when that lies before the range.
 */
import * as v from "valibot";
import { grouped } from "@/domain/core/lists/grouped";
import type { RecordOf } from "@/domain/core/schema";
import {
  addTotals,
  localDay,
  type ModelUsageDayRow,
  type ModelUsageLedger,
  type ModelUsageTotals,
  modelIdentity,
  ZERO_USAGE,
} from "./usage-ledger";
import {
  type ModelUsageModel,
  type ModelUsageModule,
  type ModelUsageRecord,
  modelUsageModel,
  type ObservedModel,
} from "./usage-records";

const modelUsageRangeSchema = v.picklist(["today", "7d", "30d", "all"]);
export type ModelUsageRange = RecordOf<typeof modelUsageRangeSchema>;

export interface ModelUsageDashboard {
  readonly generatedAt: string;
  readonly range: ModelUsageRange;
  readonly totals: ModelUsageTotals;
  /** The days that have records, oldest first. */
  readonly trend: readonly { readonly day: string; readonly totals: ModelUsageTotals }[];
  /** Most used first. Every configured model is listed, used or not. */
  readonly models: readonly ModelUsageEntry[];
  /** Most used first. */
  readonly modules: readonly {
    readonly module: ModelUsageModule;
    readonly totals: ModelUsageTotals;
  }[];
  /** Newest first. */
  readonly recent: readonly ModelUsageRecord[];
}

export interface ModelUsageEntry {
  readonly model: ModelUsageModel;
  /** Whether the model is still configured. */
  readonly current: boolean;
  readonly totals: ModelUsageTotals;
  /** May lie before the range. */
  readonly lastUsedAt?: string;
}

/**
 * Today counts as one of the days, so seven days reach back six: with 10 March as today, "7d"
 * starts on 4 March.
 */
const DAYS_BEFORE_TODAY = { today: 0, "7d": 6, "30d": 29 };

export function summarizeModelUsage(
  ledger: ModelUsageLedger,
  range: ModelUsageRange,
  configured: readonly ObservedModel[],
  generatedAt: string,
): ModelUsageDashboard {
  // A range has no end, so rows from before the clock was set back still count.
  const start = firstDay(range, generatedAt);
  // Zero-padded YYYY-MM-DD strings sort as the dates do, so comparing strings is enough.
  const rows = ledger.days.filter(({ day }) => day >= start);
  return {
    generatedAt,
    range,
    totals: sumOf(rows),
    trend: [...grouped(rows, ({ day }) => day)]
      .map(([day, ofDay]) => ({ day, totals: sumOf(ofDay) }))
      .sort((a, b) => (a.day < b.day ? -1 : 1)),
    models: modelEntries(ledger.days, start, configured),
    modules: [...grouped(rows, ({ module }) => module)]
      .map(([module, ofModule]) => ({ module, totals: sumOf(ofModule) }))
      .sort((a, b) => b.totals.total - a.totals.total),
    recent: ledger.recent.filter(({ occurredAt }) => localDay(new Date(occurredAt)) >= start),
  };
}

/** Counts days of the calendar, which daylight saving does not shift. "" is before every day. */
function firstDay(range: ModelUsageRange, time: string): string {
  if (range === "all") return "";
  const now = new Date(time);
  // Date carries a day of zero or less over into earlier months: 10 March 2026 minus 29 is day
  // -19, which becomes 9 February.
  return localDay(
    new Date(now.getFullYear(), now.getMonth(), now.getDate() - DAYS_BEFORE_TODAY[range]),
  );
}

function sumOf(rows: readonly ModelUsageDayRow[]): ModelUsageTotals {
  return rows.reduce((sum, { totals }) => addTotals(sum, totals), ZERO_USAGE);
}

function modelEntries(
  days: readonly ModelUsageDayRow[],
  start: string,
  configured: readonly ObservedModel[],
): readonly ModelUsageEntry[] {
  const current = new Map(configured.map(modelUsageModel).map((one) => [modelIdentity(one), one]));
  const entries = new Map<string, ModelUsageEntry>();
  for (const [identity, ofModel] of grouped(days, ({ model }) => modelIdentity(model))) {
    // The row used last supplies the label of a model that is no longer configured.
    const { model, lastUsedAt } = ofModel.reduce((a, b) => (a.lastUsedAt > b.lastUsedAt ? a : b));
    const rows = ofModel.filter(({ day }) => day >= start);
    // A deleted model without use in the range is dropped; a configured one stays for its last
    // use.
    if (rows.length === 0 && !current.has(identity)) continue;
    entries.set(identity, { model, current: false, totals: sumOf(rows), lastUsedAt });
  }
  // The spread order matters: zeros only fill in for a model without an entry, and the configured
  // label replaces the recorded one.
  for (const [identity, model] of current) {
    entries.set(identity, { totals: ZERO_USAGE, ...entries.get(identity), model, current: true });
  }
  return [...entries.values()].sort(
    (a, b) => b.totals.total - a.totals.total || a.model.label.localeCompare(b.model.label),
  );
}
