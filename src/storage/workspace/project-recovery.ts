import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { workspaceBaseName } from "@/storage/files/backend/file-tree-paths";
import {
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
  projectFilePath,
} from "@/storage/files/layout/project-paths";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/transactions";
import type { AgentTransactions, ProjectIdentity, ProjectRecovery } from "./ports";

export interface ProjectRecoveryOptions {
  readonly agent: AgentTransactions;
  readonly appends: ProjectAppendTransactionCoordinator;
  readonly backend: FileTreeBackend;
  readonly queue: ProjectOperationQueue;
}

const AGENT_INTENTS = [
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
].map(workspaceBaseName);
const APPEND_INTENT = workspaceBaseName(PROJECT_APPEND_INTENT_FILE);

/**
 * Finishes what a crash had cut off in one work, or leaves the work locked.
 *
 * An append and an agent's change may have touched the same files. So with both at hand neither is
 * replayed over the other, and the one that has nothing to do runs first: it may find a reason to lock.
 */
export async function recoverProjectTransactions(
  project: ProjectIdentity,
  options: ProjectRecoveryOptions,
): Promise<ProjectRecovery> {
  const folder = projectFilePath(project.workspaceType, project.id, "transactions");
  const listed = await options.backend.listStrict(folder).catch(() => null);
  if (listed === null) return lockUnknown(project, options);
  const pending = new Set(listed.map(({ name }) => name));
  const recoverAgent = () =>
    options.agent.recover(project, pending).catch(() => lockUnknown(project, options));
  const recoverAppend = () => safeAppendRecovery(project, options);

  if (pending.size === 0) return recoverAgent(); // nearly always, and it opens no file
  const hasAppend = pending.has(APPEND_INTENT);
  if (AGENT_INTENTS.some((intent) => pending.has(intent))) {
    return hasAppend ? recoverAgent() : untilLocked(recoverAppend, recoverAgent);
  }
  if (hasAppend) return untilLocked(recoverAgent, recoverAppend);
  return together(await recoverAgent(), await recoverAppend()); // each may have set something aside
}

async function untilLocked(
  first: () => Promise<ProjectRecovery>,
  second: () => Promise<ProjectRecovery>,
): Promise<ProjectRecovery> {
  const outcome = await first();
  return outcome.locked ? outcome : together(outcome, await second());
}

function together(first: ProjectRecovery, second: ProjectRecovery): ProjectRecovery {
  return {
    recovered: first.recovered || second.recovered,
    locked: first.locked || second.locked,
    warnings: [...new Set([...first.warnings, ...second.warnings])],
  };
}

/** Nobody knows what is unfinished in the work. The next load asks again, and may lift this lock. */
function lockUnknown({ id }: ProjectIdentity, { agent }: ProjectRecoveryOptions): ProjectRecovery {
  agent.lockProject(id);
  return lockedWith(`作品 ${id} 的智能体事务恢复失败，项目保持锁定。`);
}

async function safeAppendRecovery(
  { id, workspaceType }: ProjectIdentity,
  { appends, queue }: ProjectRecoveryOptions,
): Promise<ProjectRecovery> {
  try {
    return await queue.enqueue(id, () => appends.recover(workspaceType, id));
  } catch {
    appends.lockProject(id);
    return lockedWith(`作品 ${id} 的正文追加事务恢复失败，项目保持锁定。`);
  }
}

function lockedWith(warning: string): ProjectRecovery {
  return { recovered: false, locked: true, warnings: [warning] };
}
