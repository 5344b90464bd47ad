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
  return revertedStructure(canonicalLongWorkspaceIndexSchema, { before, after }, current, time);
}
