import { isRecord } from "@/domain/core/is-record";
import type { ParseResult } from "@/domain/core/schema";
import { ORDER_RULES } from "@/domain/proposals/planning/merge/entity-order";
import { DERIVED_FIELDS, equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import {
  applyProposalSnapshotChanges,
  ProposalTargetChangedError,
} from "@/domain/proposals/planning/merge/snapshot-changes";

/** Why a change can't be taken back: its own object has changed since, or later changes need it. */
export type UndoObstacle = "changed" | "needed";

/**
 * The structure without the change from `before` to `after`, or what is in the way. All that the change
 * didn't touch may differ: other proposals and their undos, and the times that the app writes.
 */
export function revertedStructure<T extends object>(
  check: (reverted: unknown) => ParseResult<T>,
  { before, after }: { readonly before: unknown; readonly after: unknown },
  current: T,
  time: string,
): T | UndoObstacle {
  if (!stillHolds(before, after, current)) return "changed";
  try {
    const checked = check(applyProposalSnapshotChanges(after, before, current, time));
    return checked.success ? checked.output : "needed";
  } catch (failure) {
    if (failure instanceof ProposalTargetChangedError) return "changed";
    throw failure;
  }
}

/**
 * Orders shift whenever a neighbour comes or goes; the merge checks what was really moved. Whether a
 * plot stage is shown says nothing of its text, and how far the ledger reaches is worked out again.
 */
const SHIFTING_FIELDS: ReadonlySet<string> = new Set([
  ...DERIVED_FIELDS,
  "enabled",
  "committedThroughChapterId",
  ...[...ORDER_RULES.values()].map(({ order }) => order),
]);

/** Whether every value that was changed is still what it became. */
function stillHolds(before: unknown, after: unknown, current: unknown): boolean {
  if (equalBusinessValue(before, after)) return true;
  if (Array.isArray(before) && Array.isArray(after) && Array.isArray(current)) {
    const [old, now] = [byKey(before), byKey(current)];
    if (old && now) {
      return after.every((entry) => {
        const [former, stored] = [old.get(keyOf(entry)), now.get(keyOf(entry))];
        // The merge itself compares an entry that was added, before it takes that out again.
        if (former === undefined) return stored !== undefined;
        // A neighbour that only got another number may be gone.
        return stillHolds(former, entry, stored ?? former);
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
