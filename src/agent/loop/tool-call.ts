/*
 * Takes one tool call from the model's raw request to a finished outcome. Preparing finds the
 * tool, checks the arguments and asks the hook; executing runs the tool, passes on its progress
 * and lets a second hook change the result. The halves are separate so that a batch can prepare
 * calls in order and run them together. Failures of the tool, the arguments or the hooks become
 * error outcomes that the model can read.
 */
import type { AssistantMessage, ToolCall } from "@/agent/transport/messages/message";
import { validateToolArguments } from "@/agent/transport/tools/argument-validation";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { textStart } from "@/domain/core/text/cut-text";
import type { AgentContext, AgentLoopConfig, ToolCallHooks } from "./config";
import type { EmitAgentEvent } from "./events";
import { type AgentTool, type AgentToolResult, createErrorToolResult, RefusedChange } from "./tool";

/** The reply whose calls are run, and what they run in. */
export interface ToolBatch {
  readonly assistantMessage: AssistantMessage;
  readonly context: AgentContext;
  readonly config: ToolCallHooks & Pick<AgentLoopConfig, "toolExecution">;
  readonly emit: EmitAgentEvent;
  readonly signal: AbortSignal | undefined;
}

export interface ToolCallOutcome {
  readonly toolCall: ToolCall;
  readonly result: AgentToolResult;
  /**
   * This flag is the one that counts: an override from `afterToolCall` changes it here and leaves
   * `result.isError` as it was.
   */
  readonly isError: boolean;
  /** Absent when the call was answered without executing the tool. */
  readonly durationMs?: number;
}

export interface PreparedToolCall {
  readonly toolCall: ToolCall;
  readonly tool: AgentTool;
  /**
   * The validated arguments, which may differ from `toolCall.arguments`: "5" can have become 5.
   */
  readonly args: unknown;
}

export const ABORTED_CALL = "Operation aborted";

/** Every failure of the call becomes its outcome; only a failing `emit` rejects. */
export async function runToolCall(toolCall: ToolCall, batch: ToolBatch): Promise<ToolCallOutcome> {
  const prepared = await prepareToolCall(toolCall, batch);
  return "tool" in prepared ? executePreparedToolCall(prepared, batch) : prepared;
}

/**
 * Returns an outcome as soon as the call can't run, and otherwise what `executePreparedToolCall`
 * needs. Callers tell the two apart by the `tool` key.
 */
export async function prepareToolCall(
  toolCall: ToolCall,
  { assistantMessage, context, config: { beforeToolCall }, signal }: ToolBatch,
): Promise<PreparedToolCall | ToolCallOutcome> {
  const { name, arguments: raw, argumentsProblem } = toolCall;
  const tool = context.tools?.find((candidate) => candidate.name === name);
  if (!tool) return failedOutcome(toolCall, unknownToolText(name, context.tools));
  // Comes before preparation and validation, so that even a tool without parameters doesn't run on
  // arguments that couldn't be read.
  if (argumentsProblem !== undefined) {
    return failedOutcome(toolCall, unreadableArgumentsText(name, argumentsProblem));
  }
  try {
    const given = tool.prepareArguments ? tool.prepareArguments(raw) : raw;
    const args = validateToolArguments(tool, { name, arguments: given });
    const verdict = await beforeToolCall?.({ assistantMessage, toolCall, args, context }, signal);
    // The hook may have waited a long time. An abort in the meantime wins over its verdict, even
    // over a block with a reason.
    if (signal?.aborted) return failedOutcome(toolCall, ABORTED_CALL);
    if (!verdict?.block) return { toolCall, tool, args };
    const blocked = failedOutcome(toolCall, verdict.reason || "Tool execution was blocked");
    if (!verdict.terminate) return blocked;
    // Ends the run only if the other results of the reply terminate as well.
    return { ...blocked, result: { ...blocked.result, terminate: true } };
  } catch (failure) {
    return failedOutcome(toolCall, failure);
  }
}

function unknownToolText(name: string, tools: readonly AgentTool[] = []): string {
  const names = tools.map((tool) => tool.name).join(", ");
  // Without tools `names` is empty, and the text stops after "not found".
  return `Tool ${name} not found${names && `. Call one of these: ${names}`}`;
}

function unreadableArgumentsText(name: string, problem: string): string {
  // The doubled backslashes reach the model as single ones, so it reads the escapes as it has to
  // write them.
  return `Tool call "${name}" was not executed: its arguments are not one valid JSON object (${textStart(problem, 200)}). Send the whole call again. Inside a string, write a quotation mark as \\" and a line break as \\n.`;
}

export async function executePreparedToolCall(
  { toolCall, tool, args }: PreparedToolCall,
  batch: ToolBatch,
): Promise<ToolCallOutcome> {
  const { assistantMessage, emit, signal } = batch;
  const names = namesOf(toolCall);
  const updates: Promise<void>[] = [];
  // Progress reported after the tool has finished is dropped. It would come too late to be awaited
  // and could follow the end event.
  let settled = false;
  const report = (partialResult: AgentToolResult) => {
    if (settled) return;
    // The async wrapper turns a synchronous throw of `emit` into a rejection, so `report` never
    // throws into the tool.
    const update = (async () =>
      emit({
        type: "tool_execution_update",
        ...names,
        args: toolCall.arguments,
        partialResult,
      }))();
    update.catch(() => {}); // awaited below; until then it must not count as unhandled
    updates.push(update);
  };

  const startedAt = performance.now();
  let outcome: ToolCallOutcome;
  try {
    // The tool gets the local id, the same one that the events carry.
    const result = await tool.execute(names.toolCallId, args, signal, report, assistantMessage);
    outcome = { toolCall, result, isError: result.isError === true };
  } catch (failure) {
    outcome = failedOutcome(toolCall, failure);
  }
  settled = true;
  // Taken before the updates are awaited, so waiting for slow listeners at the end doesn't count
  // as the tool's time.
  const durationMs = Math.round(performance.now() - startedAt);
  // Outside the `try`: a listener's failure is not the tool's.
  await Promise.all(updates);
  return finalizeExecutedToolCall({ ...outcome, durationMs }, args, batch);
}

async function finalizeExecutedToolCall(
  outcome: ToolCallOutcome,
  args: unknown,
  { assistantMessage, context, config: { afterToolCall }, signal }: ToolBatch,
): Promise<ToolCallOutcome> {
  const { toolCall, result, isError } = outcome;
  try {
    // The hook also sees calls whose tool threw, with `isError` true, but not those answered
    // without execution.
    const call = { assistantMessage, toolCall, args, result, isError, context };
    const override = await afterToolCall?.(call, signal);
    if (!override) return outcome;
    return {
      ...outcome,
      result: overridden(result, override),
      isError: override.isError ?? isError,
    };
  } catch (failure) {
    // A failing hook replaces the tool's result. `failedOutcome` sets no `durationMs`, so the
    // measured time stays.
    return { ...outcome, ...failedOutcome(toolCall, failure) };
  }
}

/**
 * Fields are merged with `??`, so an override can set `terminate` to false but can't clear a field
 * with undefined. An empty content list still counts as new content and drops the old structure.
 */
function overridden(result: AgentToolResult, override: Partial<AgentToolResult>): AgentToolResult {
  // The old structured content describes the old content.
  const keptStructure = override.content ? undefined : result.structuredContent;
  return {
    ...result,
    content: override.content ?? result.content,
    details: override.details ?? result.details,
    usage: override.usage ?? result.usage,
    terminate: override.terminate ?? result.terminate,
    structuredContent: override.structuredContent ?? keptStructure,
  };
}

/**
 * Turns anything thrown, or a plain text, into an error result. Only a `RefusedChange` marks it as
 * a refusal, which the batch then collects.
 */
export function failedOutcome(toolCall: ToolCall, failure: unknown): ToolCallOutcome {
  const text = failure instanceof Error ? failure.message : String(failure);
  const isRefusal = failure instanceof RefusedChange;
  return { toolCall, result: { ...createErrorToolResult(text), isRefusal }, isError: true };
}

/** As events name a call. */
export function namesOf({ id, name }: ToolCall) {
  return { toolCallId: localToolCallId(id), toolName: name };
}

/** Stored events and proposals take 512 characters, and a subagent puts its own id in front. */
const LOCAL_ID_MAX_LENGTH = 256;

/**
 * The id under which tools and events know a call. Some gateways carry a signature in the id and
 * need it back unchanged, so an overlong one is replaced here and not in the transcript.
 */
function localToolCallId(id: string): string {
  // An id of 256 characters stays; one of 257 becomes "call_" and 64 hex digits. Equal ids give
  // equal hashes, so the events of a call still match.
  return id.length <= LOCAL_ID_MAX_LENGTH ? id : `call_${sha256Hex(utf8Encode(id))}`;
}
