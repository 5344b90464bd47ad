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
import type { Staging } from "./staging";

/** The revisions of the texts that a change removes, as the run's earlier proposals would leave them. */
export async function removedTextRevisions(
  change: ProposalBatches,
  { request, overlay }: Staging,
  revisions: Pick<ContentRevisions, "ofText" | "ofFile">,
): Promise<readonly AgentBaseRevision[]> {
  const removed = removedFilesOf(change).filter(isTextFile);
  if (removed.length === 0) return [];
  const stagedTexts = new Map(
    overlay.unappliedWrites.map(({ target, finalContent }) => [
      agentProposalDocumentId(change, target),
      finalContent,
    ]),
  );
  const entries = await mapConcurrently(removed, async (file) => {
    const staged = stagedTexts.get(file.id);
    const revision = await (staged === undefined
      ? revisions.ofFile(request, file.path)
      : revisions.ofText(staged));
    return revision?.characterCount ? [{ targetLane: removedTextLane(file), revision }] : [];
  });
  return entries.flat();
}
