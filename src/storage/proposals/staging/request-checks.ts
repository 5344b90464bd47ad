import { sameAgentRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import { toolIntentBelongsToWorkspace } from "@/domain/agent/tools/intents";
import type { AgentReadResult, StageProposalRequest } from "@/domain/agent/workspace-port";
import { areDistinct } from "@/domain/core/lists/distinct";
import { isLongRecordTarget, longRecordContent } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import type { Staging } from "./staging";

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

/**
 * Every write must rest on a text that the run has seen and that is still current. `chainIndex` is
 * a novel's index after the run's earlier proposals, when there are any.
 */
export async function assertPreparedWrites(
  staging: Staging,
  chainIndex?: LongWorkspaceIndex,
): Promise<void> {
  const { request, overlay } = staging;
  const reads = new Map(request.evidence.map((read) => [agentTargetLane(read.target), read]));
  for (const write of request.preparedDocumentWrites) {
    const { target, targetLane, beforeContent } = write;
    if (target.workspaceType !== request.workspaceType || targetLane !== agentTargetLane(target)) {
      throw new Error("提案正文写入目标与作品不匹配。");
    }
    const earlier = overlay.lastWrite(target);
    const read = reads.get(targetLane);
    const wasSeen = restsOn(write, read) || beforeContent === earlier?.finalContent;
    if (earlier && !earlier.isApplied && (wasSeen || beforeContent === earlier.beforeContent)) {
      continue;
    }
    if (chainIndex && isLongRecordTarget(target)) {
      if (beforeContent === read?.content) continue;
      if (beforeContent === longRecordContent(chainIndex, target)) continue;
    }
    if (write.baseRevision !== null && beforeContent !== null) {
      if (!wasSeen) throw new Error("提案正文写入与本轮完整读取证据不一致。");
      await assertStored(write, staging);
    } else if (request.intent.tool !== "create" && !earlier) {
      throw new Error("现有目标写入缺少完整读取 base revision。");
    }
  }
}

function restsOn(
  { baseRevision, beforeContent }: AgentProposalDocumentWrite,
  text: Pick<AgentReadResult, "content" | "revision"> | undefined,
): boolean {
  if (!text || !baseRevision) return false;
  return text.content === beforeContent && sameAgentRevision(text.revision, baseRevision);
}

async function assertStored(
  write: AgentProposalDocumentWrite,
  { request, reader }: Staging,
): Promise<void> {
  const stored = await reader.resolveForStorage(request.projectId, write.target);
  if (stored.readOnly) throw new Error("只读、聚合或纯结构目标不能形成正文写入。");
  if (!restsOn(write, { content: stored.content, revision: stored.contentRevision })) {
    throw new Error("提案 base revision 已过期，请重新完整读取。");
  }
}
