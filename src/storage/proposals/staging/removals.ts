import type { AgentBaseRevision } from "@/domain/agent/revisions";
import {
  isTextFile,
  type ProposalBatches,
  removedFilesOf,
  removedTextLane,
} from "@/domain/proposals/applying/removed-texts";
import { agentProposalDocumentId } from "@/domain/proposals/documents";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import type { ContentRevisions } from "@/storage/proposals/transactions/content-revisions";
import { readCandidate, type Staging } from "./staging";

/** The revisions of the texts that a change removes, as the run's earlier proposals would leave them. */
export async function removedTextRevisions(
  change: ProposalBatches,
  staging: Staging,
  revisions: Pick<ContentRevisions, "ofText" | "ofFile">,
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
      : revisions.ofFile(request, file.path));
    return revision?.characterCount ? [{ targetLane: removedTextLane(file), revision }] : [];
  });
  return entries.flat();
}
