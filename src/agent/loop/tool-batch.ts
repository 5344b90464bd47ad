/*
 * Answers the tool calls of one reply and reports whether the model has to be asked again. The
 * stop reason and the execution mode choose between refusing all calls, running them one by one
 * and running them together. Whichever is chosen, a call gets a start event, an end event and then
 * a result message, and the messages follow the order of the calls. The flags that decide how the
 * run goes on travel beside the messages, not in them.
 */
import type { ToolCall, ToolResultMessage } from "@/agent/transport/messages/message";
import { type EmitAgentEvent, emitWholeMessage } from "./events";
import { toolCallsOf } from "./messages";
import {
  ABORTED_CALL,
  executePreparedToolCall,
  failedOutcome,
  namesOf,
  prepareToolCall,
  runToolCall,
  type ToolBatch,
  type ToolCallOutcome,
} from "./tool-call";

/**
 * After an abort there can be fewer results than calls, since the loops stop at the call during
 * which it came.
 */
export interface AnsweredBatch {
  /** In the order of the calls. */
  readonly toolResults: readonly ToolResultMessage[];
  /**
   * One answer that doesn't terminate is enough to make this true; without any answers it is
   * false.
   */
  readonly needsReply: boolean;
  /** Those of the results that refuse a change. */
  readonly refusals: ReadonlySet<ToolResultMessage>;
}

/**
 * Holds the two flags that `emitAnswer` leaves out of the message.
 */
interface Answer {
  readonly message: ToolResultMessage;
  readonly terminate: boolean;
  readonly isRefusal: boolean;
}

export const NO_TOOL_CALLS: AnsweredBatch = {
  toolResults: [],
  needsReply: false,
  refusals: new Set(),
};

export async function answerToolCalls(batch: ToolBatch): Promise<AnsweredBatch> {
  const answers = await strategyFor(batch)(toolCallsOf(batch.assistantMessage), batch);
  // `refusals` holds the very objects of `toolResults`, so a copied message is not found in it.
  return {
    toolResults: answers.map(({ message }) => message),
    needsReply: answers.some(({ terminate }) => !terminate),
    refusals: new Set(answers.flatMap(({ message, isRefusal }) => (isRefusal ? message : []))),
  };
}

/**
 * A cut reply is handled before the mode is looked at. Otherwise a single sequential tool makes
 * the whole batch sequential, but only if the reply calls it.
 */
function strategyFor({ assistantMessage, context, config }: ToolBatch) {
  if (assistantMessage.stopReason === "length") return failToolCallsFromTruncatedMessage;
  const called = new Set(toolCallsOf(assistantMessage).map(({ name }) => name));
  const isSequential =
    config.toolExecution === "sequential" ||
    context.tools?.some((tool) => tool.executionMode === "sequential" && called.has(tool.name));
  return isSequential ? executeToolCallsSequential : executeToolCallsParallel;
}

/** Even a call whose arguments parse is refused: the cut reply is asked for again as a whole. */
async function failToolCallsFromTruncatedMessage(calls: readonly ToolCall[], { emit }: ToolBatch) {
  const answers: Answer[] = [];
  for (const call of calls) {
    await emitStart(call, emit);
    const outcome = failedOutcome(
      call,
      `Tool call "${call.name}" was not executed: the response hit the output token limit, so its arguments may be truncated. Re-issue the tool call with complete arguments.`,
    );
    // A failed outcome never terminates, so a cut reply with calls leads to another request.
    answers.push(await emitAnswer(await emitEnd(outcome, emit), emit));
  }
  return answers;
}

async function executeToolCallsSequential(calls: readonly ToolCall[], batch: ToolBatch) {
  const { emit, signal } = batch;
  const answers: Answer[] = [];
  for (const call of calls) {
    await emitStart(call, emit);
    const outcome = await runToolCall(call, batch);
    answers.push(await emitAnswer(await emitEnd(outcome, emit), emit));
    // Checked after the answer, so the call that was running keeps its result, while later calls
    // get neither events nor results.
    if (signal?.aborted) break;
  }
  return answers;
}

/**
 * Calls are prepared one after the other, so the hook before them sees them in order, and only
 * then start together. End events come as tools finish; result messages wait for all of them.
 */
async function executeToolCallsParallel(calls: readonly ToolCall[], batch: ToolBatch) {
  const { emit, signal } = batch;
  const tasks: (() => Promise<ToolCallOutcome>)[] = [];
  for (const call of calls) {
    await emitStart(call, emit);
    const prepared = await prepareToolCall(call, batch);
    // Only a prepared call has a `tool` key; an outcome means that the call is already answered.
    if ("tool" in prepared) {
      tasks.push(async () => {
        // An earlier task may abort before this one starts. The call already has its start event,
        // so it still gets an end and a result.
        if (signal?.aborted) return emitEnd(failedOutcome(call, ABORTED_CALL), emit);
        return emitEnd(await executePreparedToolCall(prepared, batch), emit);
      });
    } else {
      await emitEnd(prepared, emit);
      // Holds the call's place, so that the answers stay in the order of the calls.
      tasks.push(async () => prepared);
    }
    if (signal?.aborted) break;
  }
  const answers: Answer[] = [];
  for (const outcome of await Promise.all(tasks.map((task) => task()))) {
    answers.push(await emitAnswer(outcome, emit));
  }
  return answers;
}

async function emitStart(call: ToolCall, emit: EmitAgentEvent): Promise<void> {
  await emit({ type: "tool_execution_start", ...namesOf(call), args: call.arguments });
}

async function emitEnd(outcome: ToolCallOutcome, emit: EmitAgentEvent): Promise<ToolCallOutcome> {
  const { toolCall, ...fields } = outcome;
  await emit({ type: "tool_execution_end", ...namesOf(toolCall), ...fields });
  return outcome;
}

async function emitAnswer(outcome: ToolCallOutcome, emit: EmitAgentEvent): Promise<Answer> {
  const { toolCall, result, ...status } = outcome;
  const { content = [], details, usage, terminate = false, isRefusal = false } = result;
  // The message keeps the id that the reply gave, while events carry the local one.
  // `structuredContent` goes out with the end event only.
  const message: ToolResultMessage = {
    role: "toolResult",
    toolCallId: toolCall.id,
    toolName: toolCall.name,
    content,
    ...(details !== undefined && { details }),
    ...(usage && { usage }),
    ...status,
    timestamp: Date.now(),
  };
  await emitWholeMessage(emit, message);
  return { message, terminate, isRefusal };
}
