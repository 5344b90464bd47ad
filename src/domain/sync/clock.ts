import { wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { syncIdSchema, syncMapSchema } from "./item";

/** A vector clock: how many revisions of one item each device has made. */
export const syncClockSchema = syncMapSchema(syncIdSchema, wholeNumberSchema(0));
export type SyncClock = RecordOf<typeof syncClockSchema>;

/** Whether `a` has seen everything that `b` has. */
export function clockIncludes(a: SyncClock, b: SyncClock): boolean {
  const counts = new Map(Object.entries(a));
  return Object.entries(b).every(([device, count]) => (counts.get(device) ?? 0) >= count);
}

export function isStrictlyNewer(a: SyncClock, b: SyncClock): boolean {
  return clockIncludes(a, b) && !clockIncludes(b, a);
}

export function mergeSyncClocks(clocks: readonly SyncClock[]): SyncClock {
  const merged = new Map<string, number>();
  for (const [device, count] of clocks.flatMap((clock) => Object.entries(clock))) {
    merged.set(device, Math.max(merged.get(device) ?? 0, count));
  }
  return Object.fromEntries(merged);
}

/**
 * The clock of one more revision by this device. A count that can't be raised comes of a damaged or
 * forged record; the revision is then counted under another name, so that the work still syncs.
 */
export function nextSyncClock(clock: SyncClock, deviceId: string): SyncClock {
  const countOf = (name: string) => clock[name] ?? 0;
  let name = deviceId;
  while (countOf(name) >= Number.MAX_SAFE_INTEGER) name += "_";
  return { ...clock, [name]: countOf(name) + 1 };
}
