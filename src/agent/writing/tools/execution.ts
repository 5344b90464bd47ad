// What all writing tools do alike: hand an intent to the executor, and report what came of it.
import type { AgentTool } from "@/agent/loop/tool";
import { safeWritingAgentToolError } from "@/agent/toolkit/tool-errors";
import { ensureKilnCompatibleAbortSignal } from "@/agent/transport/http/abort";
import type { TransportDiagnosticSink } from "@/agent/transport/runtime/transport-diagnostics";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import type { AskAuthor } from "@/agent/writing/questions/broker";
import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import type { WritingAgentToolIntent } from "@/domain/agent/tools/intents";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import { QuillmereError } from "@/domain/core/app-error";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { Clock } from "@/platform/platform";

/** What the tools read of their run. */
export type ToolRunContext = Pick<
  WritingAgentRunContext,
  | "runId"
  | "projectId"
  | "workspaceType"
  | "activeTarget"
  | "runtimeContext"
  | "model"
  | "runSettings"
  | "toolNames"
>;

/** The session or subagent in which the tools run. Its callbacks become events at once. */
export interface WritingToolHost {
  proposal(proposal: AgentProposal): void;
  readonly ask: AskAuthor;
  readonly transportDiagnostic: TransportDiagnosticSink;
  readonly clock: Clock;
}

/** All that the model is shown of a tool. */
export type ToolContract = Omit<AgentTool, "execute">;

export interface ToolCall {
  readonly id: string;
  readonly signal: AbortSignal;
}

/** `Arguments` is the static type of the contract's parameters, which the loop has validated. */
export type ToolHandler<Arguments> = (
  args: Arguments,
  call: ToolCall,
) => Promise<WritingAgentToolResult>;

export interface IntentOutcome extends WritingAgentToolResult {
  /** The proposal that was staged and reported; absent for a read or a refusal. */
  readonly proposal?: AgentProposal;
}

/** Whatever the handler throws reaches the model as a text without keys, addresses or paths. */
export function executableTool<Arguments>(
  contract: ToolContract,
  handler: ToolHandler<Arguments>,
): AgentTool<Arguments> {
  return {
    ...contract,
    async execute(id, args, signal) {
      try {
        const call = { id, signal: ensureKilnCompatibleAbortSignal(signal) };
        const { content, details } = await handler(args, call);
        return { content: [{ type: "text", text: content }], details };
      } catch (cause) {
        throw new Error(safeWritingAgentToolError(cause), { cause });
      }
    },
  };
}

export async function executeIntent(
  intent: WritingAgentToolIntent,
  { id, signal }: ToolCall,
  executor: WritingAgentToolExecutor,
  host: Pick<WritingToolHost, "proposal">,
): Promise<IntentOutcome> {
  const result = await executor.execute(id, intent, signal);
  const { details } = result;
  if (details.kind !== "proposal") return result;
  const proposal = executor.consumeProposal(id);
  if (proposal?.id !== details.proposalId || proposal.revision !== details.proposalRevision) {
    throw new QuillmereError("protocol", "待审提案回调与工具结果不一致。");
  }
  host.proposal(proposal);
  return { ...result, proposal };
}

/** Fails one tool call. The model reads the text as it stands, and can correct its call by it. */
export function refuse(text: string): never {
  throw new QuillmereError("protocol", text);
}

/** The parameter schemas let a text of blanks through. */
export function trimmedOrRefuse(text: string, parameter: string): string {
  return text.trim() || refuse(`${parameter} 不能为空。`);
}
