import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { workspaceBaseName } from "@/storage/files/backend/file-tree-paths";
import {
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
  projectFilePath,
} from "@/storage/files/layout/project-paths";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";
import type { AgentTransactionRecovery } from "@/storage/proposals/transactions/recovery";
import type { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/transactions";
import type { LoadKind } from "@/storage/workspace/loads";
import type { ProjectIdentity, ProjectRecovery } from "@/storage/workspace/ports";

export interface ProjectRecoveryOptions {
  readonly agentRecovery: AgentTransactionRecovery;
  readonly appends: ProjectAppendTransactionCoordinator;
  readonly backend: FileTreeBackend;
  readonly locks: AgentTransactionLocks;
  readonly queue: ProjectOperationQueue;
}

interface TitledProject extends ProjectIdentity {
  readonly title: string;
}

const UNCHANGED: ProjectRecovery = { recovered: false, locked: false, warnings: [] };

const AGENT_INTENTS = [
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
].map(workspaceBaseName);
const APPEND_INTENT = workspaceBaseName(PROJECT_APPEND_INTENT_FILE);

/**
 * Replays one work's interrupted transactions, or leaves the work locked.
 *
 * An append and an agent's transaction may touch the same files, so neither is replayed when both are
 * pending. Otherwise the side without an intent runs first: a corrupt backup may make it lock the work.
 */
export async function recoverProjectTransactions(
  project: TitledProject,
  options: ProjectRecoveryOptions,
  kind: LoadKind,
): Promise<ProjectRecovery> {
  const folder = projectFilePath(project.workspaceType, project.id, "transactions");
  const listed = await options.backend.listStrict(folder).catch(() => null);
  // A reload keeps the lock state that the start and the changes since have left.
  if (listed === null) return kind === "start" ? lockAfterFailure(project, options) : UNCHANGED;
  const pending = new Set(listed.map(({ name }) => name));
  const recoverAgent = () =>
    options.agentRecovery
      .recover(project, pending, kind)
      .catch(() => lockAfterFailure(project, options));
  const recoverAppend = () => safeAppendRecovery(project, options);

  if (pending.size === 0) return recoverAgent(); // the usual case
  const hasAppend = pending.has(APPEND_INTENT);
  if (AGENT_INTENTS.some((intent) => pending.has(intent))) {
    return hasAppend ? recoverAgent() : untilLocked(recoverAppend, recoverAgent);
  }
  if (hasAppend) return untilLocked(recoverAgent, recoverAppend);
  return combine(await recoverAgent(), await recoverAppend()); // each looks for its corrupt backups
}

async function untilLocked(
  first: () => Promise<ProjectRecovery>,
  second: () => Promise<ProjectRecovery>,
): Promise<ProjectRecovery> {
  const outcome = await first();
  return outcome.locked ? outcome : combine(outcome, await second());
}

function combine(first: ProjectRecovery, second: ProjectRecovery): ProjectRecovery {
  return {
    recovered: first.recovered || second.recovered,
    locked: first.locked || second.locked,
    warnings: [...new Set([...first.warnings, ...second.warnings])],
  };
}

/** Locks a work whose recovery failed. The next load retries, and may lift the lock. */
function lockAfterFailure(
  { id, title }: TitledProject,
  { locks }: ProjectRecoveryOptions,
): ProjectRecovery {
  locks.lockProject(id);
  return lockedWith(`作品“${title}”的智能体事务恢复失败`);
}

async function safeAppendRecovery(
  { id, workspaceType, title }: TitledProject,
  { appends, queue }: ProjectRecoveryOptions,
): Promise<ProjectRecovery> {
  try {
    return await queue.enqueue(id, () => appends.recover(workspaceType, id));
  } catch {
    appends.lockProject(id);
    return lockedWith(`作品“${title}”的正文追加事务恢复失败`);
  }
}

function lockedWith(failure: string): ProjectRecovery {
  const warning = `${failure}，项目保持锁定。释放存储空间后会自动恢复。`;
  return { recovered: false, locked: true, warnings: [warning] };
}
