import { revisionForContent } from "@/domain/agent/revisions";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { StageProposalRequest } from "@/domain/agent/workspace-port";
import { isLongRecordTarget, longRecordContent } from "@/domain/novels/index-records/records";
import {
  isLongCandidate,
  type WorkCandidate,
  writesTo,
  writtenText,
} from "@/domain/proposals/candidate";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import type { AgentWorkspaceReader, StoredAgentTarget } from "@/storage/proposals/targets/reader";

/** One request on its way to a proposal. */
export interface Staging extends PlanningContext {
  readonly request: StageProposalRequest;
  /** What the request is planned on. */
  readonly candidate: WorkCandidate;
  readonly reader: Pick<AgentWorkspaceReader, "resolveForStorage">;
  readonly signal: AbortSignal | undefined;
}

/** A text as the run's earlier proposals would leave it. */
export type CandidateText = Pick<StoredAgentTarget, "title" | "content" | "contentRevision">;

export async function readCandidate(
  { request, candidate, reader, signal }: Staging,
  target: WritingAgentTarget,
): Promise<CandidateText> {
  assertNotStopped(signal);
  const writes = writesTo(target, candidate.proposals);
  if (writes === "deleted") throw new Error("目标已由本轮提案删除。");
  if (isLongCandidate(candidate) && isLongRecordTarget(target)) {
    return textOf(target.id, longRecordContent(candidate.structure, target));
  }
  const last = writes.at(-1);
  if (last && writes[0]?.beforeContent === null) {
    return textOf(last.title, writtenText(null, writes));
  }
  const stored = await reader.resolveForStorage(request.projectId, target);
  assertNotStopped(signal);
  return last ? textOf(last.title, writtenText(stored.content, writes)) : stored;
}

function textOf(title: string, content: string): CandidateText {
  return { title, content, contentRevision: revisionForContent(content) };
}
