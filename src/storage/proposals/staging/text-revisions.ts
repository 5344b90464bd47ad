import type { AgentBaseRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import {
  isTextFile,
  type ProposalBatches,
  removedFilesOf,
  removedTextLane,
} from "@/domain/proposals/applying/removed-texts";
import type { AgentProposalOperation } from "@/domain/proposals/changes";
import { agentProposalDocumentId } from "@/domain/proposals/documents";
import { chapterTarget } from "@/domain/proposals/planning/long/targets";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { ContentRevisions } from "@/storage/proposals/transactions/content-revisions";
import { readCandidate, type Staging } from "./staging";

/** The revisions of the texts that a change removes, as the run's earlier proposals would leave them. */
export async function removedTextRevisions(
  change: ProposalBatches,
  staging: Staging,
  { revisions, queue }: { revisions: ContentRevisions; queue: ProjectOperationQueue },
): Promise<readonly AgentBaseRevision[]> {
  const { request, candidate } = staging;
  const removed = removedFilesOf(change).filter(isTextFile);
  if (removed.length === 0) return [];
  const writtenTargets = new Map(
    candidate.proposals.flatMap(({ documentWrites }) =>
      documentWrites.map(
        ({ target }) => [agentProposalDocumentId(change, target), target] as const,
      ),
    ),
  );
  const entries = await mapConcurrently(removed, async (file) => {
    const target = writtenTargets.get(file.id);
    const revision = await (target
      ? revisions.ofText((await readCandidate(staging, target)).content)
      : // In the work's queue, so that no acceptance is writing the file.
        queue.enqueue(request.projectId, () => revisions.ofFile(request, file.path)));
    return revision?.characterCount ? [{ targetLane: removedTextLane(file), revision }] : [];
  });
  return entries.flat();
}

/** The revisions of the bodies for which a commit vouches; accepting it compares them. */
export async function committedTextRevisions(
  operations: readonly AgentProposalOperation[],
  staging: Staging,
): Promise<readonly AgentBaseRevision[]> {
  const revisions: AgentBaseRevision[] = [];
  for (const operation of operations) {
    if (operation.kind !== "continuity-commit") continue;
    for (const id of operation.chapterIds) {
      const body = chapterTarget(id, "body");
      const { contentRevision: revision } = await readCandidate(staging, body);
      revisions.push({ targetLane: agentTargetLane(body), revision });
    }
  }
  return revisions;
}
