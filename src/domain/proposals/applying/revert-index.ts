import { isRecord } from "@/domain/core/is-record";
import { safeParse } from "@/domain/core/schema";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import {
  type DurableLongOperationBatch,
  longProposalIndexViews,
} from "@/domain/proposals/batches/durable-batch";
import { equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import {
  applyProposalSnapshotChanges,
  ProposalTargetChangedError,
} from "@/domain/proposals/planning/merge/snapshot-changes";

/**
 * The index without an applied batch, or null when what the batch touched has changed since.
 *
 * The rest of the index may differ from what the batch left: the app writes documents' times into it
 * whenever the author has typed anywhere in the novel, and that must not block an undo.
 */
export function revertedLongIndex(
  batch: DurableLongOperationBatch,
  current: LongWorkspaceIndex,
  time: string,
): LongWorkspaceIndex | null {
  if (!holdsFragment(current, batch.resultIndexFragment)) return null;
  const { base, result } = longProposalIndexViews(batch);
  try {
    const reverted = applyProposalSnapshotChanges(result, base, current, time);
    const checked = safeParse(canonicalLongWorkspaceIndexSchema, reverted);
    return checked.success ? checked.output : null;
  } catch (failure) {
    if (failure instanceof ProposalTargetChangedError) return null;
    throw failure;
  }
}

/** The records of a fragment that have only some of their fields. */
const SPARSE_RECORDS: ReadonlySet<string> = new Set(["plot", "ledger"]);

function holdsFragment(whole: unknown, fragment: unknown): boolean {
  if (!isRecord(whole) || !isRecord(fragment)) return false;
  return Object.entries(fragment).every(([field, part]) => {
    const current = whole[field];
    if (SPARSE_RECORDS.has(field)) return holdsFragment(current, part);
    if (Array.isArray(part) && Array.isArray(current)) return holdsEntries(current, part);
    return field === "updatedAt" || equalBusinessValue(current, part);
  });
}

function holdsEntries(list: readonly unknown[], entries: readonly unknown[]): boolean {
  const byKey = new Map(list.map((entry) => [keyOf(entry), entry]));
  return entries.every((entry) => equalBusinessValue(byKey.get(keyOf(entry)), entry));
}

function keyOf(entry: unknown): unknown {
  return isRecord(entry) ? (entry.id ?? entry.chapterCardId ?? entry.characterId) : entry;
}
