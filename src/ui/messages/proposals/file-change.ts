/*
 * Condenses a proposal and its card model into one entry for the list of file changes, with its
 * files, diffs, tone and need for action.
 */
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { FileChange } from "@/ui/messages/changes/approval";
import type { AgentProposalCardModel } from "./card-model";
import { agentProposalStatusPresentation } from "./card-status";

export function workspaceFileChange(
  { projectId, documentWrites, status, discardedAt }: AgentProposal,
  { documentPreviews, autoApproval }: AgentProposalCardModel,
): FileChange {
  // Writes without a preview, such as unchanged texts and blank companion documents, are not
  // counted as changed files.
  const changed = new Set(documentPreviews.map(({ documentId }) => documentId));
  // Encoding project and lane as a JSON pair keeps equal lanes of different projects distinct.
  return {
    fileIds: documentWrites
      .filter(({ targetLane }) => changed.has(targetLane))
      .map(({ targetLane }) => JSON.stringify([projectId, targetLane])),
    // Index records alone are no files, so they add no lines.
    previews: documentWrites.length > 0 ? documentPreviews : [],
    needsAction:
      status === "conflict" || status === "error" || (status === "pending" && !autoApproval),
    tone: discardedAt ? "muted" : agentProposalStatusPresentation(status).tone,
  };
}
