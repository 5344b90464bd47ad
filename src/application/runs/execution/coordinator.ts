import type { WorkspaceGate } from "@/application/gate";
import type { Outcome } from "@/application/outcome";
import type { ProposalDecisions } from "@/application/proposals/decisions";
import type { AppState, ObservableStore } from "@/application/state";
import type { AppError } from "@/domain/core/app-error";
import type { ExecutionResult, ExecutionStatus } from "@/platform/platform";
import type { AgentExecutionHost, StopReason } from "./host";

/** A long agent task. Each kind of task knows where its own progress shows in the state. */
export interface AgentTask<T> {
  readonly runId: string;
  work(): Promise<Outcome<T>>;
  /** The host failed before the work began: takes back what was shown. */
  startFailed(): void;
  stop(): void;
  status(state: AppState): ExecutionStatus;
  result(state: AppState, outcome: Outcome<T>): ExecutionResult;
  /** Saves a note that the system, not the author, has ended the work. */
  recordInterruption(): Promise<void>;
}

export interface AgentExecutionCoordinator {
  /** The caller has begun the run at the gate; this ends it, whatever happens. */
  run<T>(task: AgentTask<T>): Promise<Outcome<T>>;
}

interface CoordinatorOptions {
  readonly host: AgentExecutionHost;
  readonly store: ObservableStore;
  readonly gate: WorkspaceGate;
  readonly decisions: Pick<ProposalDecisions, "refreshWorkspaceAfterAgentRun">;
}

const INTERRUPTED: AppError = {
  code: "unknown",
  message: "后台运行已中断，已保存的内容会保留，请回到对话后重试。",
};

export function createAgentExecutionCoordinator({
  host,
  store,
  gate,
  decisions,
}: CoordinatorOptions): AgentExecutionCoordinator {
  async function run<T>(task: AgentTask<T>): Promise<Outcome<T>> {
    const { runId } = task;
    let hasBegun = false;
    let stopReason: StopReason | null = null;

    function onStop(reason: StopReason): void {
      if (stopReason !== null) return;
      stopReason = reason;
      task.stop();
      if (reason !== "requested") store.set({ lastError: INTERRUPTED });
    }

    async function work() {
      hasBegun = true;
      const value = await task.work();
      await decisions.refreshWorkspaceAfterAgentRun(runId);
      return { value, result: await resultOf(value) };
    }

    async function resultOf(outcome: Outcome<T>): Promise<ExecutionResult> {
      if (stopReason === null) return task.result(store.get(), outcome);
      if (stopReason === "requested") return "cancelled";
      await task.recordInterruption();
      return "failed";
    }

    const unsubscribe = store.subscribe((state) => host.update(runId, task.status(state)));
    try {
      return await host.run({ runId, onStop }, work);
    } catch (failure) {
      const outcome = gate.report(failure);
      if (!hasBegun) task.startFailed();
      await decisions.refreshWorkspaceAfterAgentRun(runId);
      return outcome;
    } finally {
      unsubscribe();
      gate.endRun();
    }
  }

  return { run };
}
