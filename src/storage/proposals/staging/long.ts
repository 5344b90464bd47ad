/*
 * Turns one staged request on a novel into a planned change that can be stored as a proposal. The
 * request is first checked against the candidate, which is the novel as the run's earlier
 * proposals would leave it, and then planned either as a continuity commit or as an ordinary
 * operation. Both routes give a batch with the index before and after; the batch is then reduced
 * to operations, document writes, an impact preview and a durable form. Nothing is written to
 * storage here.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import { QuillmereError } from "@/domain/core/app-error";
import { HISTORICAL_CONTINUITY_READ_ONLY_MESSAGE } from "@/domain/novels/documents";
import { isLongRecordTarget, longRecord } from "@/domain/novels/index-records/records";
import { durableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import type {
  LongWorkspaceDocumentWrite,
  LongWorkspaceOperation,
} from "@/domain/proposals/batches/operations";
import type { LongCandidate } from "@/domain/proposals/candidate";
import type { AgentProposalOperation } from "@/domain/proposals/changes";
import { resolveLongTargetFileReference } from "@/domain/proposals/planning/long/locations";
import { planAgentLongOperation, withWarnings } from "@/domain/proposals/planning/long/plan";
import { longOrderContext } from "@/domain/proposals/planning/merge/order-context";
import type { AgentStorageFacade } from "@/storage/proposals/facade";
import { planAgentLongContinuity } from "./continuity";
import type { PlannedChange, Staging } from "./staging";

type LedgerStorage = Pick<AgentStorageFacade, "loadLongLedgerProjections">;

/** Plans a request on a novel as the run's earlier proposals would leave it. */
export async function planLongChange(
  staging: Staging,
  candidate: LongCandidate,
  storage: LedgerStorage,
): Promise<PlannedChange> {
  const batch = await planLongBatch(staging, candidate, storage);
  // Has to be worked out while both whole indexes are at hand, because the durable form stores
  // only fragments of them.
  const neighbours = longOrderContext(
    batch.baseIndex,
    batch.resultIndex,
    candidate.proposals.length,
  );
  // Ties the proposal to the index revision it was planned on, under the lane of the index as a
  // whole.
  return {
    structureRevision: {
      targetLane: "long:index",
      revision: { kind: "structure", value: batch.baseIndexRevision },
    },
    operations: batch.operations.map((operation) => proposalOperation(operation, batch)),
    documentWrites: batch.documentWrites,
    impactPreview: batch.impactPreview,
    // Fragments in place of the two whole indexes.
    longOperationBatch: durableLongOperationBatch(batch, neighbours),
  };
}

async function planLongBatch(
  staging: Staging,
  { structure: baseIndex, proposals }: LongCandidate,
  storage: LedgerStorage,
): Promise<LongWorkspaceOperationBatch> {
  const { request, signal } = staging;
  const { intent, projectId, validationWarnings } = request;
  // Only a pending commit blocks. One that has been applied or rejected lets the run go on.
  if (proposals.some(({ status, kind }) => status === "pending" && kind === "continuity-commit")) {
    throw new Error("连续性归档已形成提案，请先完成审批后再开始下一批修改。");
  }
  if (baseIndex.bookId !== projectId) throw new Error("提案作品身份不匹配。");
  // Writes for other workspace types are dropped, and the type guard narrows the rest for the
  // planner.
  const writes = request.preparedDocumentWrites.filter(
    (write): write is LongWorkspaceDocumentWrite => write.target.workspaceType === "long",
  );
  // Comes before the split below, so it holds for commits as well. A target that resolves to no
  // file reference passes this check.
  if (writes.some(({ target }) => resolveLongTargetFileReference(baseIndex, target)?.readOnly)) {
    throw new QuillmereError("storage", HISTORICAL_CONTINUITY_READ_ONLY_MESSAGE);
  }

  if (intent.tool === "propose_continuity_commit") {
    const commit = await planAgentLongContinuity(baseIndex, intent, staging);
    return withWarnings(commit, validationWarnings);
  }
  // Loading them can read a file for every commit, and one damaged record must not block edits.
  const projections = intent.tool === "delete" && {
    ledgerProjections: await storage.loadLongLedgerProjections(projectId, baseIndex, signal),
  };
  // For anything but a deletion projections is false, and spreading false adds no key, so the
  // planner gets the staging as it is.
  const context = { ...staging, ...projections };
  const batch = planAgentLongOperation(projectId, baseIndex, intent, writes, context);
  return withWarnings(batch, validationWarnings);
}

/**
 * Picks what the proposal lists for each operation: a create keeps its target and a title, a
 * commit its ids and chapters, and other kinds pass through whole.
 */
function proposalOperation(
  operation: LongWorkspaceOperation,
  batch: LongWorkspaceOperationBatch,
): AgentProposalOperation {
  switch (operation.kind) {
    case "create":
      return { kind: "create", target: operation.target, title: titleOf(operation.target, batch) };
    case "continuity-commit": {
      const { kind, commitId, batchId, chapterIds, checkpointChapterId } = operation;
      return { kind, commitId, batchId, chapterIds, checkpointChapterId };
    }
    default:
      return operation;
  }
}

/**
 * Finds a readable name for something being created. A record is looked up in the result index,
 * since the base does not have it yet; other targets are matched to their document write by lane.
 */
function titleOf(target: LongTarget, batch: LongWorkspaceOperationBatch): string {
  const lane = agentTargetLane(target);
  const titled = isLongRecordTarget(target)
    ? longRecord(batch.resultIndex, target)
    : batch.documentWrites.find(({ targetLane }) => targetLane === lane);
  // Falls back to the id when nothing was found or what was found has no title field. A new
  // chapter card titled 新章 gives 新章.
  return titled && "title" in titled ? titled.title : target.id;
}
