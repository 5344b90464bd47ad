import {
  type AgentBaseRevision,
  revisionForContent,
  sameAgentRevision,
} from "@/domain/agent/revisions";
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import { toolIntentBelongsToWorkspace } from "@/domain/agent/tools/intents";
import type { ProposalIntent, StageProposalRequest } from "@/domain/agent/workspace-port";
import { areDistinct } from "@/domain/core/lists/distinct";
import { mergeChange } from "@/domain/core/text/merge/change";
import { isLongRecordTarget, longRecordContent } from "@/domain/novels/index-records/records";
import {
  isLongCandidate,
  type WorkCandidate,
  writesTo,
  writtenText,
} from "@/domain/proposals/candidate";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import type { AgentProposal } from "@/domain/proposals/proposal";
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

/** The part of a proposal that planning produces. */
export interface PlannedChange
  extends Pick<
    AgentProposal,
    "operations" | "documentWrites" | "impactPreview" | "bookOperationBatch" | "longOperationBatch"
  > {
  readonly structureRevision: AgentBaseRevision;
}

export function assertRequest({ intent, workspaceType, evidence }: StageProposalRequest): void {
  if (!toolIntentBelongsToWorkspace(intent, workspaceType)) {
    throw new Error("工具意图不属于当前作品。");
  }
  if (!areDistinct(evidence.map(({ target }) => agentTargetLane(target)))) {
    throw new Error("完整读取证据存在重复目标。");
  }
  if (!evidence.every(({ complete }) => complete)) {
    throw new Error("不完整的读取结果不能作为提案证据。");
  }
}

/** The request's writes, on the texts of today. Each must rest on a text that the run has seen. */
export async function currentWrites(
  staging: Staging,
): Promise<readonly AgentProposalDocumentWrite[]> {
  const { request } = staging;
  const writes: AgentProposalDocumentWrite[] = [];
  const reads = new Map(request.evidence.map((read) => [agentTargetLane(read.target), read]));
  for (const write of request.preparedDocumentWrites) {
    const { target, targetLane, baseRevision, beforeContent } = write;
    if (target.workspaceType !== request.workspaceType || targetLane !== agentTargetLane(target)) {
      throw new Error("提案正文写入目标与作品不匹配。");
    }
    if (baseRevision === null) throw new Error("现有目标写入缺少完整读取 base revision。");
    const read = reads.get(targetLane);
    if (read?.content !== beforeContent || !sameAgentRevision(read.revision, baseRevision)) {
      throw new Error("提案正文写入与本轮完整读取证据不一致。");
    }
    writes.push(onCurrentText(write, await readCandidate(staging, target), request.intent));
  }
  return writes;
}

/**
 * The author's typing may have been saved since the text was read, which takes a while in a large novel.
 * Replaced sentences are carried over to it; a whole text needs a new read.
 */
function onCurrentText(
  write: AgentProposalDocumentWrite,
  { content, contentRevision }: CandidateText,
  intent: ProposalIntent,
): AgentProposalDocumentWrite {
  const { beforeContent, finalContent } = write;
  if (content === beforeContent) return write;
  const replacesSentences = intent.tool === "edit" && intent.change.mode === "replace";
  const merged = replacesSentences && mergeChange(beforeContent ?? "", finalContent, content);
  if (!merged || merged.collides || merged.text === content) {
    throw new Error("提案 base revision 已过期，请重新完整读取。");
  }
  return {
    ...write,
    baseRevision: contentRevision,
    beforeContent: content,
    finalContent: merged.text,
  };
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
