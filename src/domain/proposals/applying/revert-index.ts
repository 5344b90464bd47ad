import { safeParse } from "@/domain/core/schema";
import { withRecordedThrough } from "@/domain/novels/changes/chapter-order";
import { withValues } from "@/domain/novels/changes/kept-parts";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import {
  type DurableLongOperationBatch,
  longProposalIndexViews,
} from "@/domain/proposals/batches/durable-batch";
import { revertedStructure, type UndoObstacle } from "./revert-changes";

/** The index without an applied batch, or what keeps it from being taken back. */
export function revertedLongIndex(
  batch: DurableLongOperationBatch,
  current: LongWorkspaceIndex,
  time: string,
): LongWorkspaceIndex | UndoObstacle {
  const { base: before, result: after } = longProposalIndexViews(batch);
  const check = (index: unknown) =>
    safeParse(canonicalLongWorkspaceIndexSchema, withLedgerInOrder(index as LongWorkspaceIndex));
  return revertedStructure(check, { before, after }, current, time);
}

/**
 * Records can be undone in any order, so one that comes back may lack its neighbours. The merge keeps
 * the shape of the current index; the schema checks what it holds.
 */
function withLedgerInOrder(index: LongWorkspaceIndex): LongWorkspaceIndex {
  const commits = index.ledger.commits.toSorted((a, b) => a.sequence - b.sequence);
  return withRecordedThrough(withValues(index, { ledger: withValues(index.ledger, { commits }) }));
}
