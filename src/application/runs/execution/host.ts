import { QuillmereError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";
import type { BackgroundExecution, ExecutionResult, ExecutionStatus } from "@/platform/platform";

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

export const AGENT_HEADLESS_TASK = "QuillmereAgentExecution";

/** The one run that the native service has been asked to keep alive. */
interface Entry {
  readonly request: ExecutionRequest;
  /** "settled": the work is over and saved, so nothing can interrupt it any more. */
  stage: "pending" | "started" | "settled";
  status: ExecutionStatus;
  execute(): Promise<void>;
  /** Gives up a run whose work has not begun. */
  fail(): void;
}

/** Runs a task inside a headless task of the native service, which outlives the foreground. */
export function createHeadlessExecutionHost({
  module,
  registerTask,
}: BackgroundExecution): AgentExecutionHost {
  let current: Entry | null = null;

  registerTask(AGENT_HEADLESS_TASK, async (payload) => {
    const entry = current;
    if (entry?.stage !== "pending" || entry.request.runId !== readRunId(payload)) return;
    entry.stage = "started";
    await entry.execute();
  });

  function stop(entry: Entry, reason: StopReason): void {
    if (entry.stage === "pending") entry.fail();
    else if (entry.stage === "started") entry.request.onStop(reason);
  }

  function run<T>(request: ExecutionRequest, work: HostWork<T>): Promise<T> {
    if (current) return Promise.reject(notStarted());
    const { runId } = request;
    return new Promise((resolve, reject) => {
      const subscription = module.addListener("onExecutionStop", (event) => {
        if (readRunId(event) === runId) stop(entry, stopReasonOf(event));
      });
      const finish = (result: ExecutionResult) => {
        entry.stage = "settled";
        return module.finish(runId, result).catch(() => {}); // the run's outcome stands all the same
      };
      const cleanUp = () => {
        subscription.remove();
        current = null;
      };
      const entry: Entry = {
        request,
        stage: "pending",
        status: "running",
        async execute() {
          try {
            await module.acknowledge(runId);
            await module.update(runId, entry.status);
          } catch {
            return entry.fail();
          }
          try {
            const { value, result } = await work();
            await finish(result);
            cleanUp();
            resolve(value);
          } catch (failure) {
            await finish("failed");
            cleanUp();
            reject(failure);
          }
        },
        fail() {
          void finish("failed");
          cleanUp();
          reject(notStarted());
        },
      };
      current = entry;
      module.start(runId).catch(() => stop(entry, "interrupted"));
    });
  }

  function update(runId: string, status: ExecutionStatus): void {
    const entry = current;
    if (entry?.request.runId !== runId || entry.status === status) return;
    entry.status = status;
    if (entry.stage !== "started") return;
    module.update(runId, status).catch(() => stop(entry, "interrupted"));
  }

  return { run, update };
}

function readRunId(payload: unknown): string | null {
  return isRecord(payload) && typeof payload.runId === "string" ? payload.runId : null;
}

function stopReasonOf(event: unknown): StopReason {
  const reason = isRecord(event) ? event.reason : undefined;
  return reason === "requested" || reason === "timeout" ? reason : "interrupted";
}

function notStarted(): QuillmereError {
  return new QuillmereError("configuration", "后台执行服务未能启动，请回到应用后重新发送。");
}
