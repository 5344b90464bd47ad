import type { ExecutionResult, ExecutionStatus } from "@/platform/platform";

/** "requested" is a stop that the author asked for; the other two are interruptions. */
export type StopReason = "requested" | "timeout" | "interrupted";

export interface ExecutionRequest {
  readonly runId: string;
  onStop(reason: StopReason): void;
}

export type HostWork<T> = () => Promise<{ readonly value: T; readonly result: ExecutionResult }>;

/** Where a long agent task runs. */
export interface AgentExecutionHost {
  run<T>(request: ExecutionRequest, work: HostWork<T>): Promise<T>;
  update(runId: string, status: ExecutionStatus): void;
}

/** Runs a task in the app itself, where it pauses with the app. */
export function createForegroundExecutionHost(): AgentExecutionHost {
  return { run: async (_request, work) => (await work()).value, update() {} };
}
