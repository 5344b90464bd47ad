import { agentTargetLane } from "@/domain/agent/targets";
import { parse } from "@/domain/core/schema";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { impactTotals, previewWarnings } from "@/domain/proposals/changes";
import { longObjectNames } from "@/domain/proposals/object-names";
import { longChapterBindingImpact, longChapterOrderWarnings } from "./chapter-change-impact";
import type { AffectedLongTarget, LongWorkspaceImpactPreview } from "./impact-preview";
import type { LongTarget } from "./novel-targets";
import {
  type LongWorkspaceOperationBatch,
  longWorkspaceOperationBatchSchema,
} from "./operation-batch";
import {
  type LongWorkspaceDocumentWrite,
  type LongWorkspaceOperation,
  longOperationEffects,
} from "./operations";

/** A change of a novel that has been carried out on its index and waits for its preview. */
export interface LongChangeRequest {
  readonly id: string;
  readonly projectId: string;
  readonly baseIndex: LongWorkspaceIndex;
  readonly resultIndex: LongWorkspaceIndex;
  readonly operations: readonly LongWorkspaceOperation[];
  readonly documentWrites: readonly LongWorkspaceDocumentWrite[];
  /** Objects that the change invalidates without deleting them. */
  readonly invalidatedTargets?: readonly LongTarget[];
  readonly summary: string;
  readonly createdAt: string;
}

/** Adds to a change what the author reviews before accepting it, and checks the whole. */
export function planLongWorkspaceOperationBatchV1({
  invalidatedTargets = [],
  summary,
  ...change
}: LongChangeRequest): LongWorkspaceOperationBatch {
  return parse(longWorkspaceOperationBatchSchema, {
    ...change,
    schemaVersion: 1,
    baseIndexRevision: change.baseIndex.updatedAt,
    impactPreview: impactPreview(change, summary, invalidatedTargets),
  });
}

function impactPreview(
  { baseIndex, resultIndex, operations }: Omit<LongChangeRequest, "summary">,
  summary: string,
  invalidatedTargets: readonly LongTarget[],
): LongWorkspaceImpactPreview {
  const binding = longChapterBindingImpact(baseIndex, resultIndex);
  const [newNames, oldNames] = [longObjectNames(resultIndex), longObjectNames(baseIndex)];
  const targetTitle = ({ kind, id }: LongTarget) =>
    newNames(kind, id) ?? oldNames(kind, id) ?? TITLE_OF_SINGLE[kind] ?? id;
  const affected = new Map<string, AffectedLongTarget>();
  for (const [lane, { target, effect }] of longOperationEffects(operations)) {
    affected.set(lane, { target, title: targetTitle(target), effect });
  }
  for (const target of invalidatedTargets) {
    const lane = agentTargetLane(target);
    const effect = affected.get(lane)?.effect ?? "update";
    if (effect === "update") {
      affected.set(lane, { target, title: targetTitle(target), effect: "invalidate" });
    }
  }
  for (const beat of binding.affectedTargets) {
    const lane = agentTargetLane(beat.target);
    if (!affected.has(lane)) affected.set(lane, beat);
  }

  const affectedTargets = [...affected.values()];
  const totals = impactTotals(affectedTargets);
  return {
    summary,
    ...totals,
    requiresManualApproval: totals.destructive,
    affectedTargets,
    affectedTargetLanes: [...affected.keys()],
    warnings: previewWarnings([
      ...(totals.destructive ? ["删除或失效会影响预览中列出的关联对象。"] : []),
      ...binding.warnings,
      ...longChapterOrderWarnings(baseIndex, resultIndex),
    ]),
  };
}

const TITLE_OF_SINGLE: Partial<Record<LongTarget["kind"], string>> = {
  character_overview: "人物概览",
  book_line: "全书故事线",
};
