import { revisionForContent } from "@/domain/agent/content-revision";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { StageProposalRequest } from "@/domain/agent/workspace-port";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import type { AgentWorkspaceReader, StoredAgentTarget } from "@/storage/proposals/targets/reader";
import type { StagingOverlay } from "./overlay";

/** One request on its way to a proposal. */
export interface Staging extends PlanningContext {
  readonly request: StageProposalRequest;
  readonly overlay: StagingOverlay;
  readonly reader: Pick<AgentWorkspaceReader, "resolveForStorage">;
  readonly signal: AbortSignal | undefined;
}

/** A document as the run's earlier proposals would leave it. */
export type CandidateDocument = Pick<StoredAgentTarget, "title" | "content" | "contentRevision">;

export async function readCandidate(
  { request, overlay, reader, signal }: Staging,
  target: WritingAgentTarget,
): Promise<CandidateDocument> {
  assertNotStopped(signal);
  const write = overlay.lastWrite(target);
  if (write && !write.isApplied) {
    const { title, finalContent: content } = write;
    return { title, content, contentRevision: revisionForContent(content) };
  }
  const stored = await reader.resolveForStorage(request.projectId, target);
  assertNotStopped(signal);
  return stored;
}
