import type { AgentContext, ToolCallHooks } from "@/agent/loop/config";
import type { AgentTool, AgentToolResult } from "@/agent/loop/tool";
import { runToolCall as runInBatch, type ToolCallOutcome } from "@/agent/loop/tool-call";
import type { AssistantMessage, ToolCall } from "@/agent/transport/messages/message";

export interface ToolCallOptions extends ToolCallHooks {
  /** The reply that holds the call. */
  readonly assistantMessage: AssistantMessage;
  readonly context: AgentContext;
  readonly signal?: AbortSignal | undefined;
  /** By default those of the context. */
  readonly tools?: readonly AgentTool[] | undefined;
  readonly onUpdate?: ((partialResult: AgentToolResult) => void) | undefined;
}

/** Runs one call as the loop does, but without its events. */
export function runToolCall(
  toolCall: ToolCall,
  { assistantMessage, context, signal, tools, onUpdate, ...hooks }: ToolCallOptions,
): Promise<ToolCallOutcome> {
  return runInBatch(toolCall, {
    assistantMessage,
    context: { ...context, tools: tools ?? context.tools },
    config: hooks,
    signal,
    emit(event) {
      if (event.type === "tool_execution_update") onUpdate?.(event.partialResult);
    },
  });
}
