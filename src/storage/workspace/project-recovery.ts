import type { FileTreeBackend } from "@/storage/files/file-tree-backend";
import { workspaceBaseName } from "@/storage/files/file-tree-paths";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import {
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
  projectFilePath,
} from "@/storage/files/project-paths";
import type { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/append-transactions";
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
  const { id, workspaceType } = project;
  const folder = projectFilePath(workspaceType, id, "transactions");
  const listed = await options.backend.listStrict(folder).catch(() => null);
  if (listed === null) return lockUnrecovered(id, options); // who knows what is unfinished there
  const pending = new Set(listed.map(({ name }) => name));
  const recoverAgent = () => options.agent.recover(project, pending);
  const recoverAppend = () => safeAppendRecovery(project, options);

  if (pending.size === 0) return recoverAgent(); // nearly always, and it opens no file
  if (!AGENT_INTENTS.some((intent) => pending.has(intent))) {
    return untilLocked([recoverAgent, recoverAppend]);
  }
  return pending.has(APPEND_INTENT) ? recoverAgent() : untilLocked([recoverAppend, recoverAgent]);
}

/** The second step runs only when the first has not locked the work. */
async function untilLocked(
  steps: readonly (() => Promise<ProjectRecovery>)[],
): Promise<ProjectRecovery> {
  let result: ProjectRecovery = { recovered: false, locked: false, warnings: [] };
  for (const step of steps) {
    const next = await step();
    const warnings = [...new Set([...result.warnings, ...next.warnings])];
    result = { recovered: result.recovered || next.recovered, locked: next.locked, warnings };
    if (next.locked) break;
  }
  return result;
}

function safeAppendRecovery(
  { id, workspaceType }: ProjectIdentity,
  options: ProjectRecoveryOptions,
): Promise<ProjectRecovery> {
  return options.queue
    .enqueue<ProjectRecovery>(id, () => options.appends.recover(workspaceType, id))
    .catch(() => lockUnrecovered(id, options));
}

function lockUnrecovered(id: string, { appends }: ProjectRecoveryOptions): ProjectRecovery {
  appends.lockProject(id);
  const warnings = [`作品 ${id} 的正文追加事务恢复失败，项目保持锁定。`];
  return { recovered: false, locked: true, warnings };
}
