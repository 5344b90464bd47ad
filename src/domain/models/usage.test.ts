/*
 * Checks how finished calls become records, how records add up in the ledger, and what the
 * dashboard makes of them for a range. Ledgers are built by adding records one at a time, so the
 * order of the arguments is the order of writing. Times are local to one fixed zone, which keeps
 * the day boundaries independent of the machine.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { modelConfig, usageRecord } from "../../../tests/support/models/configs";
import { type ModelUsageRange, summarizeModelUsage } from "./usage-dashboard";
import { addModelUsage, emptyModelUsageLedger } from "./usage-ledger";
import { type ModelUsageRecord, modelUsageObservation } from "./usage-records";

// Behind UTC, and its clocks go forward on 8 March 2026.
beforeEach(() => void vi.stubEnv("TZ", "America/New_York"));
afterEach(() => void vi.unstubAllEnvs());

const ledgerOf = (...records: ModelUsageRecord[]) =>
  records.reduce(addModelUsage, emptyModelUsageLedger());
/**
 * A date and time without an offset is read as local time, so this must be called inside a test,
 * where TZ is stubbed.
 */
const local = (time: string) => new Date(time).toISOString();
/**
 * The time doubles as the id: two records for the same minute would count as one.
 */
const at = (time: string) => usageRecord(time, { occurredAt: local(time) });

test.each([
  ["length", 4, "completed"],
  ["aborted", 4, "cancelled"],
  ["error", 4, "failed"],
  ["stop", 1.5, undefined],
  ["stop", -1, undefined],
] as const)(
  "a reply that ends with %s after %d input tokens is recorded as %s",
  (stopReason, input, status) => {
    const { id, occurredAt, module, actor } = usageRecord("1");
    const usage = { input, output: 3, cacheRead: 2, cacheWrite: 1, totalTokens: 10 };
    const record = modelUsageObservation({ usage, stopReason }, modelConfig("a"), {
      id,
      occurredAt,
      module,
      actor,
    });
    // An undefined status stands for no record at all, as for a count that is negative or not
    // whole.
    expect(record).toEqual(status && usageRecord("1", { status }));
  },
);

test("calls are added up by local day, feature and model", () => {
  const renamed = { ...usageRecord("").model, label: "renamed" };
  // 23:59 on 1 March in New York is already 2 March in UTC, so only the local calendar gives the
  // rows below. The second record is older than the first and must not move lastUsedAt back.
  const { days } = ledgerOf(
    at("2026-03-01T23:59"),
    { ...at("2026-03-01T08:00"), model: renamed },
    at("2026-03-02T00:01"),
    { ...at("2026-03-02T00:02"), module: "model-test" },
    { ...at("2026-03-02T00:03"), model: { ...renamed, modelId: "b" } },
  );
  expect(days.map(({ day }) => day)).toEqual([
    "2026-03-01",
    "2026-03-02",
    "2026-03-02",
    "2026-03-02",
  ]);
  expect(days[0]).toMatchObject({
    model: { label: "a" },
    totals: { input: 8, output: 6, cacheRead: 4, cacheWrite: 2, total: 20, requests: 2 },
    lastUsedAt: local("2026-03-01T23:59"),
  });
});

test("an absurd count doesn't stop the ledger", () => {
  const { tokens } = usageRecord("");
  const absurd = { ...tokens, total: Number.MAX_SAFE_INTEGER };
  const { days } = ledgerOf(
    { ...at("2026-03-01T08:00"), tokens: absurd },
    { ...at("2026-03-01T09:00"), tokens: absurd },
  );
  // The sum stops at the cap while the requests go on counting.
  expect(days[0]?.totals).toMatchObject({ total: Number.MAX_SAFE_INTEGER, requests: 2 });
});

test("a repeated id counts once as long as it is among the last 500", () => {
  const ledger = ledgerOf(...Array.from({ length: 501 }, (_, n) => usageRecord(`${n}`)));
  expect([ledger.recent.length, ledger.recent[0]?.id]).toEqual([50, "500"]);
  // Ids "1" to "500" are remembered and "0" has dropped out, so "1" returns the same ledger object
  // and "0" counts again, as request 502.
  expect(addModelUsage(ledger, usageRecord("1"))).toBe(ledger);
  expect(addModelUsage(ledger, usageRecord("0")).days[0]?.totals.requests).toBe(502);
});

test.each<[ModelUsageRange, string[]]>([
  ["today", ["03-10", "03-11"]],
  ["7d", ["03-04", "03-10", "03-11"]],
  ["30d", ["02-09", "03-03", "03-04", "03-10", "03-11"]],
  ["all", ["02-08", "02-09", "03-03", "03-04", "03-10", "03-11"]],
])("the range %s counts calendar days and has no end", (range, days) => {
  const ledger = ledgerOf(
    ...["03-11", "03-10", "03-04", "03-03", "02-09", "02-08"].map((day) => at(`2026-${day}T23:30`)),
  );
  // The clock change lies in between: 6 times 24 hours before 00:10 on 10 March is 23:10 on 3
  // March, which would let 03-03 into "7d".
  const { trend, recent, totals } = summarizeModelUsage(
    ledger,
    range,
    [],
    local("2026-03-10T00:10"),
  );
  expect(trend.map(({ day }) => day.slice(5))).toEqual(days);
  expect([recent.length, totals.requests]).toEqual([days.length, days.length]);
});

test("the dashboard lists renamed, deleted and unused models, most used first", () => {
  const gone = (label: string) => ({ ...usageRecord("").model, configId: "gone", label });
  const ledger = ledgerOf(
    { ...at("2026-03-09T10:00"), module: "model-test" },
    { ...at("2026-03-09T11:00"), model: gone("later") },
    { ...at("2026-03-08T11:00"), model: gone("earlier") },
  );
  const configured = [modelConfig("z"), modelConfig("a", { label: "renamed" }), modelConfig("y")];
  const { models, modules } = summarizeModelUsage(
    ledger,
    "all",
    configured,
    local("2026-03-10T00:00"),
  );
  // The deleted model's two rows merge under its latest label, although the older one was written
  // last.
  expect(models.map((m) => [m.model.label, m.current, m.totals.total, m.lastUsedAt])).toEqual([
    ["later", false, 20, local("2026-03-09T11:00")],
    ["renamed", true, 10, local("2026-03-09T10:00")],
    ["y", true, 0, undefined],
    ["z", true, 0, undefined],
  ]);
  expect(modules.map(({ module }) => module)).toEqual(["writing", "model-test"]);

  // Nothing was used on 10 March, so the deleted model disappears and the configured ones stay
  // with zero.
  const today = summarizeModelUsage(ledger, "today", configured, local("2026-03-10T00:00"));
  expect(today.models.map((m) => [m.model.label, m.totals.total, m.lastUsedAt])).toEqual([
    ["renamed", 0, local("2026-03-09T10:00")],
    ["y", 0, undefined],
    ["z", 0, undefined],
  ]);
});
