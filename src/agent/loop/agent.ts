/*
 * Wraps the agent loop in an object that keeps the transcript, two message queues and the
 * listeners between runs. `prompt` and `continue` build a config from the settings and current
 * hooks, then hand a copy of the transcript to the loop under an abort signal. Every event coming
 * back is applied to the state first and then awaited in each listener, so a slow listener holds
 * up the loop. Queued messages enter a run when the loop polls for them. Starting a run or
 * resetting needs an idle agent, which `activeRun` decides.
 */
import type { ImageContent } from "@/agent/transport/messages/message";
import { getCurrentSystemMessage } from "@/agent/transport/messages/system-messages";
import {
  type AgentContext,
  type AgentHooks,
  type AgentLoopConfig,
  type Awaitable,
  type NextTurn,
  type PassedOptions,
  reasoningOf,
  type StreamFn,
} from "./config";
import { getDefaultStreamFn } from "./default-stream";
import { type AgentEvent, type EmitAgentEvent, runFailureEvents } from "./events";
import { PendingMessageQueue, type QueueMode } from "./message-queue";
import { type AgentMessage, defaultConvertToLlm, userTextMessage } from "./messages";
import { runAgentLoop, runAgentLoopContinue } from "./run";
import { type AgentState, type InitialAgentState, MutableAgentState } from "./state";

export interface AgentOptions extends PassedOptions, AgentHooks {
  readonly initialState?: InitialAgentState;
  readonly streamFn?: StreamFn;
  readonly convertToLlm?: AgentLoopConfig["convertToLlm"];
  readonly toolExecution?: AgentLoopConfig["toolExecution"];
  readonly steeringMode?: QueueMode;
  readonly followUpMode?: QueueMode;
  readonly prepareNextTurn?: (signal?: AbortSignal) => Awaitable<NextTurn | undefined>;
  /** Takes precedence over `prepareNextTurn`. */
  readonly prepareNextTurnWithContext?: AgentLoopConfig["prepareNextTurn"];
}

/** Awaited for every event, after the state has taken it in. */
export type AgentListener = (event: AgentEvent, signal: AbortSignal) => Awaitable<void>;

type PromptInput = string | AgentMessage | readonly AgentMessage[];

/**
 * Its presence marks the agent as busy. `ended` resolves for failed runs too and never rejects.
 */
interface ActiveRun {
  readonly controller: AbortController;
  readonly ended: Promise<void>;
}

/** Owns one transcript and runs the loop on it, one run at a time. A failed run ends in a reply. */
export class Agent {
  // Each run takes the hooks as they are at its start.
  beforeToolCall: AgentHooks["beforeToolCall"];
  afterToolCall: AgentHooks["afterToolCall"];
  finishTurn: AgentHooks["finishTurn"];
  prepareRequest: AgentHooks["prepareRequest"];

  private readonly current: MutableAgentState;
  private readonly streamFn: StreamFn;
  private readonly settings: Omit<AgentOptions, "initialState" | "streamFn">;
  private readonly steeringQueue: PendingMessageQueue;
  private readonly followUpQueue: PendingMessageQueue;
  private readonly listeners = new Set<AgentListener>();
  private activeRun: ActiveRun | undefined;

  constructor(options: AgentOptions = {}) {
    const { initialState = {}, streamFn, steeringMode, followUpMode, ...settings } = options;
    this.current = new MutableAgentState(initialState);
    this.streamFn = streamFn ?? getDefaultStreamFn();
    this.settings = settings;
    this.steeringQueue = new PendingMessageQueue(steeringMode ?? "one-at-a-time");
    this.followUpQueue = new PendingMessageQueue(followUpMode ?? "one-at-a-time");
    // Copied into public fields so that an owner can replace them between runs. `createLoopConfig`
    // puts these fields over the original settings, so setting one to undefined turns that hook
    // off.
    this.beforeToolCall = settings.beforeToolCall;
    this.afterToolCall = settings.afterToolCall;
    this.finishTurn = settings.finishTurn;
    this.prepareRequest = settings.prepareRequest;
  }

  get state(): AgentState {
    return this.current;
  }

  /** The active run's. */
  get signal(): AbortSignal | undefined {
    return this.activeRun?.controller.signal;
  }

  subscribe(listener: AgentListener): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  /** Resolves when the run is over, also when it failed. */
  async prompt(input: PromptInput, images: readonly ImageContent[] = []): Promise<void> {
    this.assertIdle(
      "Agent is already processing a prompt. Use steer() or followUp() to queue messages, or wait for completion.",
    );
    await this.runPromptMessages(normalizePromptInput(input, images), this.createLoopConfig());
  }

  async continue(): Promise<void> {
    this.assertIdle("Agent is already processing. Wait for completion before continuing.");
    const { messages } = this.current;
    // Also true for an empty transcript, since `every` holds when there is nothing to test.
    if (messages.every(({ role }) => role === "system")) {
      throw new Error("No messages to continue from");
    }
    if (messages.at(-1)?.role === "assistant") return this.continueFromQueues();
    const config = this.createLoopConfig();
    await this.runWithLifecycle((context, emit, signal) =>
      runAgentLoopContinue(context, config, emit, signal, this.streamFn),
    );
  }

  abort(): void {
    this.activeRun?.controller.abort();
  }

  /**
   * Resolves at once when idle. A listener must not await this during a run: the run waits for the
   * listener, and `ended` resolves only after the run.
   */
  async waitForIdle(): Promise<void> {
    await this.activeRun?.ended;
  }

  /** Keeps only the system prompt and the tools. */
  reset(): void {
    this.assertIdle("Agent is already processing. Wait for completion before resetting.");
    // Host messages are filtered out first; the system message found in the rest becomes the whole
    // new transcript.
    const system = getCurrentSystemMessage(defaultConvertToLlm(this.current.messages));
    this.current.messages = system ? [system] : [];
    this.current.errorMessage = undefined;
    this.clearAllQueues();
  }

  /** The message is sent before the next reply. */
  steer(message: AgentMessage): void {
    this.steeringQueue.enqueue(message);
  }

  /** The message is sent when the run would otherwise end. */
  followUp(message: AgentMessage): void {
    this.followUpQueue.enqueue(message);
  }

  get steeringMode(): QueueMode {
    return this.steeringQueue.mode;
  }

  set steeringMode(mode: QueueMode) {
    this.steeringQueue.mode = mode;
  }

  get followUpMode(): QueueMode {
    return this.followUpQueue.mode;
  }

  set followUpMode(mode: QueueMode) {
    this.followUpQueue.mode = mode;
  }

  hasQueuedMessages(): boolean {
    return this.steeringQueue.hasItems() || this.followUpQueue.hasItems();
  }

  /**
   * Shows what would be taken next without removing it. With s1, s2 and a follow-up f waiting,
   * "one-at-a-time" steering gives [s1] and "all" gives [s1, s2]; f shows only once no steering
   * message is left.
   */
  peekQueuedMessages(): AgentMessage[] {
    return (this.steeringQueue.hasItems() ? this.steeringQueue : this.followUpQueue).peek();
  }

  clearSteeringQueue(): void {
    this.steeringQueue.clear();
  }

  clearFollowUpQueue(): void {
    this.followUpQueue.clear();
  }

  clearAllQueues(): void {
    this.clearSteeringQueue();
    this.clearFollowUpQueue();
  }

  private assertIdle(refusal: string): void {
    if (this.activeRun) throw new Error(refusal);
  }

  private continueFromQueues(): Promise<void> {
    const config = this.createLoopConfig();
    if (this.steeringQueue.hasItems()) {
      // The drained messages stand for the run's first poll.
      let polls = 0;
      // With s1 and s2 queued one at a time, s1 is drained below as the prompt, poll one gives
      // nothing, and poll two gives s2 after the reply to s1. Draining on poll one would send both
      // before that reply.
      const getSteeringMessages = () => (polls++ === 0 ? [] : this.steeringQueue.drain());
      return this.runPromptMessages(this.steeringQueue.drain(), { ...config, getSteeringMessages });
    }
    if (!this.followUpQueue.hasItems()) {
      throw new Error("Cannot continue from message role: assistant");
    }
    return this.runPromptMessages(this.followUpQueue.drain(), config);
  }

  private runPromptMessages(prompts: readonly AgentMessage[], config: AgentLoopConfig) {
    return this.runWithLifecycle((context, emit, signal) =>
      runAgentLoop(prompts, context, config, emit, signal, this.streamFn),
    );
  }

  /**
   * Called once per run: model, thinking level and hooks are fixed here, and later changes to them
   * on the agent wait for the next run.
   */
  private createLoopConfig(): AgentLoopConfig {
    const { prepareNextTurn, prepareNextTurnWithContext, ...settings } = this.settings;
    const { beforeToolCall, afterToolCall, finishTurn, prepareRequest } = this;
    return {
      ...settings,
      model: this.current.model,
      reasoning: reasoningOf(this.current.thinkingLevel),
      convertToLlm: settings.convertToLlm ?? defaultConvertToLlm,
      transport: settings.transport ?? "auto",
      toolExecution: settings.toolExecution ?? "parallel",
      beforeToolCall,
      afterToolCall,
      finishTurn,
      prepareRequest,
      prepareNextTurn:
        prepareNextTurnWithContext ??
        (prepareNextTurn && ((_previous, signal) => prepareNextTurn(signal))),
      // Closures, not arrays, so messages queued or modes changed during the run count at the next
      // poll.
      getSteeringMessages: () => this.steeringQueue.drain(),
      getFollowUpMessages: () => this.followUpQueue.drain(),
    };
  }

  private async runWithLifecycle(
    work: (context: AgentContext, emit: EmitAgentEvent, signal: AbortSignal) => Promise<unknown>,
  ): Promise<void> {
    const { current } = this;
    const controller = new AbortController();
    let markEnded = () => {};
    const ended = new Promise<void>((resolve) => {
      markEnded = resolve;
    });
    // Set before anything is awaited, so a second call made right after the first is already
    // refused.
    this.activeRun = { controller, ended };
    current.startRun();
    try {
      // The loop appends to its context, while the state takes the same messages in through
      // events. Copies keep the two from writing to one array.
      const snapshot = { messages: [...current.messages], tools: [...current.tools] };
      await work(snapshot, (event) => this.processEvents(event), controller.signal);
    } catch (failure) {
      await this.handleRunFailure(failure, controller);
    } finally {
      // The order matters: whoever waits on `ended` wakes to an agent that is idle and can start
      // another run. Listeners of "agent_end" still run before this, so a `prompt` from them is
      // refused.
      current.finishRun();
      this.activeRun = undefined;
      markEnded();
    }
  }

  private async handleRunFailure(failure: unknown, controller: AbortController): Promise<void> {
    try {
      // The events are built before the abort below, so the reply says "aborted" only if the run
      // was aborted earlier, and "error" otherwise.
      for (const event of runFailureEvents(failure, this.current.model, controller.signal)) {
        await this.processEvents(event);
      }
    } finally {
      // A listener may have thrown in the middle of a reply, whose request is still open.
      controller.abort();
    }
  }

  private async processEvents(event: AgentEvent): Promise<void> {
    const { signal } = this;
    if (!signal) throw new Error("Agent listener invoked outside active run");
    this.current.apply(event);
    // One after another, in order of subscription. The set is read live: a listener removed before
    // its turn is skipped, and one added meanwhile still gets this event.
    for (const listener of this.listeners) await listener(event, signal);
  }
}

function normalizePromptInput(
  input: PromptInput,
  images: readonly ImageContent[],
): readonly AgentMessage[] {
  if (typeof input === "string") return [userTextMessage(input, images)];
  // An array has no `role` key, so a list passes through as it is. Images are used only with a
  // string.
  return "role" in input ? [input] : input;
}
