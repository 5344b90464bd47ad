import { isRecord } from "@/domain/core/is-record";
import { type Schema, safeParse } from "@/domain/core/schema";
import { ORDER_RULES } from "@/domain/proposals/planning/merge/entity-order";
import { DERIVED_FIELDS, equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import {
  applyProposalSnapshotChanges,
  ProposalTargetChangedError,
} from "@/domain/proposals/planning/merge/snapshot-changes";

/**
 * The structure without the change from `before` to `after`, or null when what it touched has changed
 * since. All else may differ: other proposals and their undos, and the times that the app writes.
 */
export function revertedStructure<T>(
  schema: Schema<T>,
  { before, after }: { readonly before: unknown; readonly after: unknown },
  current: T,
  time: string,
): T | null {
  if (!stillHolds(before, after, current)) return null;
  try {
    const reverted = applyProposalSnapshotChanges(after, before, current, time);
    const checked = safeParse(schema, reverted);
    return checked.success ? checked.output : null;
  } catch (failure) {
    if (failure instanceof ProposalTargetChangedError) return null;
    throw failure;
  }
}

/** Orders shift whenever a neighbour comes or goes; the merge checks what was really moved. */
const SHIFTING_FIELDS: ReadonlySet<string> = new Set([
  ...DERIVED_FIELDS,
  ...[...ORDER_RULES.values()].map(({ order }) => order),
]);

/** Whether every value that was changed is still what it became. */
function stillHolds(before: unknown, after: unknown, current: unknown): boolean {
  if (equalBusinessValue(before, after)) return true;
  if (Array.isArray(before) && Array.isArray(after) && Array.isArray(current)) {
    const [old, now] = [byKey(before), byKey(current)];
    if (old && now) {
      // The merge itself compares an entry that was added, before it takes that out again.
      return after.every((entry) => {
        const [former, stored] = [old.get(keyOf(entry)), now.get(keyOf(entry))];
        return former === undefined || stillHolds(former, entry, stored);
      });
    }
  }
  if (isRecord(before) && isRecord(after) && isRecord(current)) {
    return Object.keys({ ...before, ...after }).every(
      (field) =>
        SHIFTING_FIELDS.has(field) || stillHolds(before[field], after[field], current[field]),
    );
  }
  return equalBusinessValue(after, current);
}

/** Undefined for a list of plain values. */
function byKey(list: readonly unknown[]): ReadonlyMap<unknown, unknown> | undefined {
  return list.every(isRecord) ? new Map(list.map((entry) => [keyOf(entry), entry])) : undefined;
}

function keyOf(entry: unknown): unknown {
  return isRecord(entry) ? (entry.id ?? entry.chapterCardId ?? entry.characterId) : entry;
}
