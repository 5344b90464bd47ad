import type {
  AssistantMessage,
  Message,
  ToolCall,
  ToolResultMessage,
} from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import type { TranscriptContext } from "@/agent/transport/messages/system-messages";
import type { AssistantMessageEventStream } from "@/agent/transport/stream/assistant-stream";
import type { StreamOptions } from "@/agent/transport/stream/model-api";
import type { AgentMessage } from "./messages";
import type { AgentTool, AgentToolResult } from "./tool";

export interface AgentContext {
  /** Oldest first. The loop appends to it. */
  readonly messages: AgentMessage[];
  readonly tools?: readonly AgentTool[] | undefined;
}

export interface AgentLoopConfig extends PassedOptions, AgentHooks {
  readonly model: Model;
  /** The thinking level; absent for "off". */
  readonly reasoning?: string | undefined;
  readonly apiKey?: string | undefined;
  readonly convertToLlm: (messages: readonly AgentMessage[]) => Awaitable<readonly Message[]>;
  /** Parallel unless it says otherwise. */
  readonly toolExecution?: "sequential" | "parallel" | undefined;
  readonly prepareNextTurn?: Hook<AgentTurn, NextTurn | undefined>;
  /** Polled after every turn; what it gives is sent before the next reply. */
  readonly getSteeringMessages?: (() => Awaitable<readonly AgentMessage[]>) | undefined;
  /** Polled only when the run would otherwise end. */
  readonly getFollowUpMessages?: (() => Awaitable<readonly AgentMessage[]>) | undefined;
}

/** The loop only hands these to the stream function. */
export interface PassedOptions
  extends Pick<StreamOptions, "sessionId" | "onPayload" | "onResponse"> {
  readonly transport?: string | undefined;
  readonly thinkingBudgets?: Readonly<Record<string, number>> | undefined;
  readonly maxRetryDelayMs?: number | undefined;
  readonly onProviderStreamEvent?: ((event: unknown) => unknown) | undefined;
}

export interface AgentHooks extends ToolCallHooks {
  readonly transformContext?: Hook<readonly AgentMessage[], readonly AgentMessage[]>;
  readonly getApiKey?: ((provider: string) => Awaitable<string | undefined>) | undefined;
  /** Its changes hold for the rest of the run. */
  readonly prepareRequest?: Hook<RequestSetup, Partial<RequestSetup> | undefined>;
  /** "end" ends the run; "continue" asks for one more turn where it would end. */
  readonly finishTurn?: Hook<AgentTurn, { readonly action: "end" | "continue" } | undefined>;
}

export interface ToolCallHooks {
  readonly beforeToolCall?: Hook<ValidatedToolCall, ToolCallVerdict | undefined>;
  /** Overrides the result field by field. */
  readonly afterToolCall?: Hook<
    ValidatedToolCall & { readonly result: AgentToolResult; readonly isError: boolean },
    Partial<AgentToolResult> | undefined
  >;
}

type Hook<Input, Output> = ((input: Input, signal?: AbortSignal) => Awaitable<Output>) | undefined;

export type Awaitable<Value> = Value | Promise<Value>;

export interface AgentTurn {
  readonly message: AssistantMessage;
  readonly toolResults: readonly ToolResultMessage[];
  readonly context: AgentContext;
  /** All that the run has added so far. */
  readonly newMessages: readonly AgentMessage[];
}

export interface RequestSetup {
  readonly context: AgentContext;
  readonly model: Model;
  readonly thinkingLevel: string;
}

export interface NextTurn extends Partial<RequestSetup> {
  /** Sent ahead of the steering or follow-up messages. */
  readonly messages?: readonly AgentMessage[];
}

export interface ValidatedToolCall {
  readonly assistantMessage: AssistantMessage;
  readonly toolCall: ToolCall;
  readonly args: unknown;
  readonly context: AgentContext;
}

export interface ToolCallVerdict {
  readonly block?: boolean;
  readonly reason?: string;
  readonly terminate?: boolean;
}

/** Reports a failure or an abort as the stream's final message, not by throwing. */
export type StreamFn = (
  model: Model,
  context: TranscriptContext,
  options: AgentLoopConfig & Pick<StreamOptions, "signal">,
) => Awaitable<AssistantMessageEventStream>;

export const THINKING_OFF = "off";

export function reasoningOf(thinkingLevel: string): string | undefined {
  return thinkingLevel === THINKING_OFF ? undefined : thinkingLevel;
}
