import type { Model } from "@/agent/transport/messages/model";
import {
  createInitialSystemMessage,
  getCurrentSystemPrompt,
  toToolDeclaration,
} from "@/agent/transport/messages/system-messages";
import { THINKING_OFF } from "./config";
import type { AgentEvent } from "./events";
import { type AgentMessage, isModelMessage } from "./messages";
import type { AgentTool } from "./tool";

/** A run works on a snapshot: what is assigned here during one holds from the next. */
export interface AgentState {
  readonly systemPrompt: string;
  model: Model;
  thinkingLevel: string;
  tools: readonly AgentTool[];
  /** Grows by each message whose end is delivered, before the listeners hear of it. */
  messages: readonly AgentMessage[];
  readonly isStreaming: boolean;
  readonly streamingMessage: AgentMessage | undefined;
  readonly pendingToolCalls: ReadonlySet<string>;
  /** Of the last failed reply in the current or last run. */
  readonly errorMessage: string | undefined;
}

export type InitialAgentState = {
  readonly [Field in "systemPrompt" | "model" | "thinkingLevel" | "tools" | "messages"]?:
    | AgentState[Field]
    | undefined;
};

const UNKNOWN_MODEL: Model = {
  id: "unknown",
  name: "unknown",
  api: "unknown",
  provider: "unknown",
  baseUrl: "",
  reasoning: false,
  input: [],
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  contextWindow: 0,
  maxTokens: 0,
};

/** The state as its agent sees it. */
export class MutableAgentState implements AgentState {
  model: Model;
  thinkingLevel: string;
  isStreaming = false;
  streamingMessage: AgentMessage | undefined;
  pendingToolCalls: ReadonlySet<string> = new Set();
  errorMessage: string | undefined;
  private toolList: AgentTool[];
  private transcript: AgentMessage[];

  constructor({
    systemPrompt,
    model,
    thinkingLevel,
    tools = [],
    messages = [],
  }: InitialAgentState) {
    this.model = model ?? UNKNOWN_MODEL;
    this.thinkingLevel = thinkingLevel ?? THINKING_OFF;
    this.toolList = [...tools];
    const initial = createInitialSystemMessage(systemPrompt, tools.map(toToolDeclaration));
    const needsInitial = initial && messages[0]?.role !== "system";
    this.transcript = needsInitial ? [initial, ...messages] : [...messages];
  }

  get systemPrompt(): string {
    return getCurrentSystemPrompt(this.transcript.filter(isModelMessage));
  }

  get tools(): readonly AgentTool[] {
    return this.toolList;
  }

  set tools(tools: readonly AgentTool[]) {
    this.toolList = [...tools];
  }

  get messages(): readonly AgentMessage[] {
    return this.transcript;
  }

  set messages(messages: readonly AgentMessage[]) {
    this.transcript = [...messages];
  }

  startRun(): void {
    this.isStreaming = true;
    this.streamingMessage = undefined;
    this.errorMessage = undefined;
  }

  finishRun(): void {
    this.isStreaming = false;
    this.streamingMessage = undefined;
    this.pendingToolCalls = new Set();
  }

  apply(event: AgentEvent): void {
    switch (event.type) {
      case "message_start":
      case "message_update":
        this.streamingMessage = event.message;
        break;
      case "message_end":
        this.streamingMessage = undefined;
        this.transcript.push(event.message);
        break;
      case "tool_execution_start":
        this.pendingToolCalls = new Set([...this.pendingToolCalls, event.toolCallId]);
        break;
      case "tool_execution_end":
        this.pendingToolCalls = new Set(
          [...this.pendingToolCalls].filter((id) => id !== event.toolCallId),
        );
        break;
      case "turn_end":
        this.errorMessage = event.message.errorMessage || this.errorMessage;
        break;
      case "agent_end":
        this.streamingMessage = undefined;
        break;
      default:
        break;
    }
  }
}
