/*
 * Turns one request on a book into a planned change: a batch, with its operations, writes and
 * preview also laid out for the caller. The checks on tool, identity and pending creates come
 * before any document is read. The writes are then settled, and the batch is planned from the
 * manifest and those writes together.
 */
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { type BookDocumentWrite, isBookTarget } from "@/domain/proposals/book-batch";
import type { BookCandidate } from "@/domain/proposals/candidate";
import { newDocumentWrite } from "@/domain/proposals/changes";
import { type BookIntent, planBookProposal } from "@/domain/proposals/planning/book/plan";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { type PlannedChange, readCandidate, type Staging } from "./staging";

/** Plans a request on a short story or script as the run's earlier proposals would leave it. */
export async function planBookChange(
  staging: Staging,
  { structure: manifest, proposals }: BookCandidate,
): Promise<PlannedChange> {
  const { intent, projectId, workspaceType, validationWarnings } = staging.request;
  if (intent.tool === "propose_continuity_commit") {
    throw new Error("短篇和剧本不开放连续性提交工具。");
  }
  if (manifest.id !== projectId || manifest.bookType !== workspaceType) {
    throw new Error("提案作品身份不匹配。");
  }
  if (intent.tool === "delete") assertNotProposed(intent.target, proposals);
  const writes = await prepareBookDocumentWrites(intent, staging);
  const batch = planBookProposal(manifest, intent, writes, { ...staging, validationWarnings });
  // The batch's base revision is tied to a lane for the structure, such as "short:structure" for a
  // short story.
  return {
    structureRevision: {
      targetLane: `${workspaceType}:structure`,
      revision: { kind: "structure", value: batch.baseManifestRevision },
    },
    operations: batch.operations,
    documentWrites: batch.documentWrites,
    impactPreview: batch.impactPreview,
    bookOperationBatch: batch,
  };
}

function assertNotProposed(
  { kind, id }: WritingAgentTarget,
  proposals: readonly AgentProposal[],
): void {
  const creates = proposals
    .flatMap(({ operations }) => operations)
    .filter((operation) => operation.kind === "create");
  // Kind and id must both agree. The proposals are those of the candidate, so a create that is
  // already settled no longer blocks the deletion.
  if (creates.some(({ target }) => target.kind === kind && target.id === id)) {
    throw new Error("本轮待创建对象尚未落盘，请先完成或撤销创建提案。");
  }
}

/** Deleting the character text or a plot stage empties its document: that write is made here. */
async function prepareBookDocumentWrites(
  intent: BookIntent,
  staging: Staging,
): Promise<readonly BookDocumentWrite[]> {
  const prepared = staging.request.preparedDocumentWrites;
  // Writes that come with the request take precedence; only a deletion without any gets one made
  // here.
  if (intent.tool === "delete" && prepared.length === 0) {
    const { target } = intent;
    if (isBookTarget(target) && ["character_overview", "plot_stage"].includes(target.kind)) {
      const { title, content, contentRevision } = await readCandidate(staging, target);
      const write = newDocumentWrite(target, title, "");
      // Revision and earlier text come from one read, so they describe the same state. A pending
      // text "人物" gives a write from "人物" to "".
      return [{ ...write, baseRevision: contentRevision, beforeContent: content }];
    }
  }
  // Writes for targets outside a book are left out without an error.
  return prepared.filter((write): write is BookDocumentWrite => isBookTarget(write.target));
}
