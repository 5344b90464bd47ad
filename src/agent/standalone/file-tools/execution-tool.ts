/*
 * Defines tools that receive their environment with each call instead of holding one, so a single
 * tool object can serve several environments. Small helpers build plain text results and stop work
 * that was cancelled.
 */
import type { AgentTool, AgentToolResult } from "@/agent/loop/tool";
import type { MobileExecutionEnv } from "@/agent/standalone/environment/execution-env";

export interface ExecutionContext {
  readonly env: MobileExecutionEnv;
}

/** A tool that still needs an environment, which `bindExecutionTool` gives it. */
export interface ExecutionTool<Arguments = unknown, Details = unknown>
  extends Omit<AgentTool, "execute"> {
  execute(
    toolCallId: string,
    args: Arguments,
    signal: AbortSignal | undefined,
    onUpdate: ((partialResult: AgentToolResult<Details>) => void) | undefined,
    context: ExecutionContext,
  ): Promise<AgentToolResult<Details>>;
}

export function textResult<Details>(text: string, details: Details): AgentToolResult<Details> {
  return { content: [{ type: "text", text }], details };
}

/**
 * Looks at the signal only at the moment of the call, so it has to be repeated after each wait
 * that matters.
 */
export function assertNotAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error("Operation aborted");
}
