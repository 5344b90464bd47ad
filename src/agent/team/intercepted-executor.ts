import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";

type Execute = WritingAgentToolExecutor["execute"];

/** The same executor, but its tool calls and those of its forks go through `intercept`. */
export function interceptedExecutor(
  executor: WritingAgentToolExecutor,
  intercept: (next: Execute) => Execute,
): WritingAgentToolExecutor {
  return {
    execute: intercept((toolCallId, params, signal) =>
      executor.execute(toolCallId, params, signal),
    ),
    startReply: () => executor.startReply(),
    fork: () => interceptedExecutor(executor.fork(), intercept),
    consumeProposal: (toolCallId) => executor.consumeProposal(toolCallId),
    failedSaves: () => executor.failedSaves(),
  };
}
