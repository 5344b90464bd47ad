import { sameAgentRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import { toolIntentBelongsToWorkspace } from "@/domain/agent/tools/intents";
import type { StageProposalRequest } from "@/domain/agent/workspace-port";
import { areDistinct } from "@/domain/core/lists/distinct";
import { readCandidate, type Staging } from "./staging";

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

/** Every write must rest on a text that the run has seen and that is still current. */
export async function assertPreparedWrites(staging: Staging): Promise<void> {
  const { request } = staging;
  const reads = new Map(request.evidence.map((read) => [agentTargetLane(read.target), read]));
  for (const {
    target,
    targetLane,
    baseRevision,
    beforeContent,
  } of request.preparedDocumentWrites) {
    if (target.workspaceType !== request.workspaceType || targetLane !== agentTargetLane(target)) {
      throw new Error("提案正文写入目标与作品不匹配。");
    }
    if (baseRevision === null) throw new Error("现有目标写入缺少完整读取 base revision。");
    const read = reads.get(targetLane);
    if (read?.content !== beforeContent || !sameAgentRevision(read.revision, baseRevision)) {
      throw new Error("提案正文写入与本轮完整读取证据不一致。");
    }
    const current = await readCandidate(staging, target);
    if (current.content !== beforeContent) {
      throw new Error("提案 base revision 已过期，请重新完整读取。");
    }
  }
}
