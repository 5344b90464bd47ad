/*
 * Decides whether an intent may be stored or replayed, and throws at the first breach. Writes and
 * deletes pass the same path checks; JSON content has to parse, and the proposal's own file must
 * be among the writes in its final state. The checks look at the intent alone and never at the
 * files on disk.
 */
import { parse } from "@/domain/core/schema";
import { workspacePathIsWithin } from "@/domain/core/workspace-paths";
import type { AgentProposalIntent, IntentFileWrite } from "@/domain/proposals/intent";
import { agentProposalSchema } from "@/domain/proposals/proposal";
import {
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MAINTENANCE_FILE,
  CONVERSATION_MIGRATION_FILE,
} from "@/storage/conversations/layout";
import {
  PROJECT_AGENT_PROPOSALS_DIRECTORY,
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
} from "@/storage/files/layout/project-paths";
import { jsonIn } from "@/storage/files/validated-json";
import { proposalFile, workFilePath } from "./work-files";

const RESERVED_PATHS = [
  "transactions",
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MIGRATION_FILE,
  CONVERSATION_MAINTENANCE_FILE,
];

/**
 * What an intent may do, checked before it is stored and again before it is replayed.
 * `serializedFile` names a file whose JSON the caller has just made from a valid record.
 */
export function validatePersistedIntent(
  intent: AgentProposalIntent,
  serializedFile?: string,
): void {
  const ownFile = proposalFile(intent.proposalId);
  for (const write of intent.fileWrites) {
    const { path, contentType, content } = write;
    validateOperationPath(intent, path);
    // The exception saves parsing a text that was serialized a moment ago. A replay names no such
    // file, so its JSON is parsed in full.
    if (contentType === "json" && path !== serializedFile && jsonIn(content) === undefined) {
      throw new Error("智能体事务包含无效 JSON。");
    }
    if (path === ownFile) validateFinalProposal(intent, write);
  }
  for (const { path } of intent.fileDeletes) {
    validateOperationPath(intent, path);
    // These files may be rewritten but not deleted.
    if ([ownFile, PROJECT_CONVERSATION_FILE, PROJECT_MANIFEST_FILE].includes(path)) {
      throw new Error("智能体事务不能删除项目或审批真值。");
    }
  }
  // The own file marks the end of the transaction, so without it a replay would leave the proposal
  // undecided.
  if (!intent.fileWrites.some(({ path }) => path === ownFile)) {
    throw new Error("智能体事务缺少可重放的最终提案状态。");
  }
}

function validateOperationPath(intent: AgentProposalIntent, path: string): void {
  const isReserved = RESERVED_PATHS.some((reserved) => workspacePathIsWithin(reserved, path));
  // The pattern finds names such as "a.md.tmp-1" or "a.json.corrupt-2", but lets "a.tmp.md"
  // through because no hyphen follows.
  if (isReserved || /\.(tmp|corrupt)-/.test(path)) throw new Error("智能体事务包含保留路径。");
  const isProposal = workspacePathIsWithin(PROJECT_AGENT_PROPOSALS_DIRECTORY, path);
  if (isProposal && path !== proposalFile(intent.proposalId)) {
    throw new Error("智能体事务不能修改其它提案文件。");
  }
  workFilePath(intent, path); // refuses a path that leaves the work
}

function validateFinalProposal(intent: AgentProposalIntent, write: IntentFileWrite): void {
  if (write.expectedContentRevision === null) throw new Error("最终提案状态必须基于已保存提案。");
  const { id, projectId, revision, status } = parse(agentProposalSchema, JSON.parse(write.content));
  const isSameProposal = id === intent.proposalId && projectId === intent.projectId;
  // The final state has to be later than the reserved one: for an intent at revision 4, a proposal
  // at 5 passes and one at 4 is refused.
  if (!isSameProposal || revision <= intent.proposalRevision || status !== "applied") {
    throw new Error("最终提案状态与事务身份不匹配。");
  }
}
