import { failureTexts } from "@/agent/transport/http/failure-texts";
import type {
  AssistantMessage,
  SystemMessage,
  ToolResultMessage,
} from "@/agent/transport/messages/message";
import { getCurrentTools, getToolStateChanges } from "@/agent/transport/messages/system-messages";
import {
  type AgentContext,
  type AgentLoopConfig,
  type AgentTurn,
  type RequestSetup,
  reasoningOf,
  type StreamFn,
  THINKING_OFF,
} from "./config";
import { getDefaultStreamFn } from "./default-stream";
import { type EmitAgentEvent, emitWholeMessage } from "./events";
import { type AgentMessage, isFailedReply, isModelMessage, toolCallsOf } from "./messages";
import { streamAssistantResponse } from "./stream-reply";
import { type AnsweredBatch, answerToolCalls, NO_TOOL_CALLS } from "./tool-batch";

/** Runs the prompts on a copy of the context, and returns all the messages that the run added. */
export async function runAgentLoop(
  prompts: readonly AgentMessage[],
  context: AgentContext,
  config: AgentLoopConfig,
  emit: EmitAgentEvent,
  signal?: AbortSignal,
  streamFn: StreamFn = getDefaultStreamFn(),
): Promise<AgentMessage[]> {
  const copy = { ...context, messages: [...context.messages] };
  return new AgentRun(copy, config, emit, signal, streamFn).run(prompts);
}

/** Asks for the reply to a transcript's last message, and appends to that very transcript. */
export async function runAgentLoopContinue(
  context: AgentContext,
  config: AgentLoopConfig,
  emit: EmitAgentEvent,
  signal?: AbortSignal,
  streamFn?: StreamFn,
): Promise<AgentMessage[]> {
  assertContinuable(context);
  return new AgentRun({ ...context }, config, emit, signal, streamFn ?? getDefaultStreamFn()).run();
}

export function assertContinuable({ messages }: AgentContext): void {
  const last = messages.at(-1);
  if (!last) throw new Error("Cannot continue: no messages in context");
  if (last.role === "assistant") throw new Error("Cannot continue from message role: assistant");
}

/** "reply": the model has tool results to answer. The others are as `finishTurn` has them. */
type AfterTurn = "reply" | "continue" | "end" | undefined;

class AgentRun {
  private readonly newMessages: AgentMessage[] = [];
  private readonly repetitionCheck = new RepetitionCheck();

  constructor(
    private context: AgentContext,
    private config: AgentLoopConfig,
    private readonly emit: EmitAgentEvent,
    private readonly signal: AbortSignal | undefined,
    private readonly streamFn: StreamFn,
  ) {}

  async run(prompts: readonly AgentMessage[] = []): Promise<AgentMessage[]> {
    await this.emit({ type: "agent_start" });
    await this.emit({ type: "turn_start" });
    if (prompts.length > 0) await this.inject(prompts);
    let injected = await this.pollSteering();
    for (;;) {
      const { turn, after } = await this.takeTurn(injected);
      const pending = await this.nextMessages(after);
      if (!pending) break;
      injected = await this.openNextTurn(turn, pending);
    }
    await this.emit({ type: "agent_end", messages: this.newMessages });
    return this.newMessages;
  }

  private async takeTurn(
    injected: readonly AgentMessage[],
  ): Promise<{ turn: AgentTurn; after: AfterTurn }> {
    await this.inject(injected);
    const message = await this.requestReply();
    const { context, config, newMessages, emit, signal } = this;
    const failed = isFailedReply(message);
    const answered = failed
      ? NO_TOOL_CALLS
      : await answerToolCalls({ assistantMessage: message, context, config, emit, signal });
    const { toolResults, needsReply } = answered;
    this.append(toolResults);

    const turn = { message, toolResults, context, newMessages };
    const action = (await config.finishTurn?.(turn, signal))?.action;
    await emit({ type: "turn_end", message, toolResults });
    if (failed || action === "end") return { turn, after: "end" };
    this.repetitionCheck.observe(message, answered);
    return { turn, after: needsReply ? "reply" : action };
  }

  /** The messages that open the next turn, perhaps none; undefined when there is no next turn. */
  private async nextMessages(after: AfterTurn): Promise<readonly AgentMessage[] | undefined> {
    if (after === "end") return undefined;
    const steering = await this.pollSteering();
    if (steering.length > 0 || after === "reply") return steering;
    const followUps = (await this.config.getFollowUpMessages?.()) ?? [];
    return followUps.length > 0 || after === "continue" ? followUps : undefined;
  }

  private async openNextTurn(previous: AgentTurn, pending: readonly AgentMessage[]) {
    const next = await this.config.prepareNextTurn?.(previous, this.signal);
    this.apply(next);
    // Something may have been steered while the hook ran.
    const queued = pending.length > 0 ? pending : await this.pollSteering();
    await this.emit({ type: "turn_start" });
    return [...(next?.messages ?? []), ...queued];
  }

  private async requestReply(): Promise<AssistantMessage> {
    const { emit, signal, streamFn, newMessages } = this;
    const { model, reasoning = THINKING_OFF, prepareRequest } = this.config;
    const setup = { context: this.context, model, thinkingLevel: reasoning };
    this.apply(await prepareRequest?.(setup, signal));
    const { context, config } = this;
    const request = { context, config, newMessages, emit, signal, streamFn };
    const reply = await streamAssistantResponse(request);
    newMessages.push(reply);
    return reply;
  }

  private apply({ context, model, thinkingLevel }: Partial<RequestSetup> = {}): void {
    if (context) this.context = context;
    if (model) this.config = { ...this.config, model };
    if (thinkingLevel) this.config = { ...this.config, reasoning: reasoningOf(thinkingLevel) };
  }

  private async inject(messages: readonly AgentMessage[]): Promise<void> {
    for (const message of declareToolChanges(this.context, messages)) {
      await emitWholeMessage(this.emit, message);
      this.append([message]);
    }
  }

  private append(messages: readonly AgentMessage[]): void {
    this.context.messages.push(...messages);
    this.newMessages.push(...messages);
  }

  private async pollSteering(): Promise<readonly AgentMessage[]> {
    return (await this.config.getSteeringMessages?.()) ?? [];
  }
}

/** The messages about to be added, made to declare exactly the tools that the context has now. */
function declareToolChanges(
  { messages, tools = [] }: AgentContext,
  added: readonly AgentMessage[],
): readonly AgentMessage[] {
  const last = added.findLast((message) => message.role === "system");
  const {
    toolsAdded: _,
    toolsRemoved: __,
    ...bare
  }: SystemMessage = last ?? {
    role: "system",
    content: "",
    timestamp: Date.now(),
  };
  const others = added.filter((message) => message !== last);
  const declared = getCurrentTools([...messages, ...others].filter(isModelMessage));
  const { toolsAdded, toolsRemoved } = getToolStateChanges(declared, tools);
  const declaring = {
    ...bare,
    ...(toolsAdded.length > 0 && { toolsAdded }),
    ...(toolsRemoved.length > 0 && { toolsRemoved }),
  };
  if (last) return added.map((message) => (message === last ? declaring : message));
  return toolsAdded.length + toolsRemoved.length > 0 ? [declaring, ...added] : added;
}

const MOST_REPEATS = 5;
const MOST_FAILURES_IN_A_ROW = 15;

/**
 * Ends a run whose model goes round in circles, as a weak one does when it is refused: it sends the
 * same call again, words it a little differently, or reads the text before each attempt.
 */
class RepetitionCheck {
  /** What calls have come to in this run. */
  private readonly outcomes = new Set<string>();
  /** How often each turn has come since the last outcome that was new. */
  private readonly counts = new Map<string, number>();
  /** Failed turns since the last new success. Reading a known text again is neither. */
  private failures = 0;

  /** Throws when the same has happened too often, and nothing new came between. */
  observe(reply: AssistantMessage, { toolResults, refusals }: AnsweredBatch): void {
    if (toolResults.length === 0) return;
    const calls = toolCallsOf(reply);
    const outcomes = toolResults.map((result, at) => {
      const { toolName, content, details } = result;
      // Another new text or summary doesn't make a refused change another one.
      const given = refusals.has(result) ? undefined : calls[at]?.arguments;
      // A call that changes something has other details each time.
      return JSON.stringify([toolName, given, content, details]);
    });
    const isNew = (at: number) => !this.outcomes.has(outcomes[at] ?? "");
    const hasFailed = (one: ToolResultMessage) => one.isError || refusals.has(one);
    if (toolResults.some((one, at) => isNew(at) && !hasFailed(one))) this.failures = 0;
    else if (toolResults.some(hasFailed)) this.failures += 1;
    if (outcomes.some((_, at) => isNew(at))) this.counts.clear();
    for (const outcome of outcomes) this.outcomes.add(outcome);

    const turn = outcomes.join();
    const count = (this.counts.get(turn) ?? 0) + 1;
    this.counts.set(turn, count);
    if (count >= MOST_REPEATS || this.failures >= MOST_FAILURES_IN_A_ROW) {
      throw new Error(failureTexts.sameCalls);
    }
  }
}
