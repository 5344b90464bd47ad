import type { AgentExecutionModule } from "@/platform/platform";

/** Stands in for modules/agent-execution; launches its task through React Native's registry. */
export class NativeExecution implements AgentExecutionModule {
  readonly told: string[] = [];
  refusesToStart = false;
  /** The run whose headless task is active. Only then do timers fire in the background. */
  activeRunId: string | null = null;
  private readonly listeners = new Set<(payload: unknown) => void>();

  async start(runId: string): Promise<void> {
    if (this.refusesToStart) throw new Error("Not allowed to start.");
    this.activeRunId = runId;
    require("react-native").AppRegistry.startHeadlessTask(1, "QuillmereAgentExecution", { runId });
  }

  async acknowledge(): Promise<void> {}

  async update(_runId: string, status: string): Promise<void> {
    this.told.push(status);
  }

  async finish(_runId: string, result: string): Promise<void> {
    this.told.push(result);
    this.activeRunId = null;
  }

  addListener(_event: string, listener: (payload: unknown) => void) {
    this.listeners.add(listener);
    return { remove: () => this.listeners.delete(listener) };
  }

  stop(reason: string): void {
    for (const listener of this.listeners) listener({ runId: this.activeRunId, reason });
  }
}
