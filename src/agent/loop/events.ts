import type { AssistantMessage, ToolResultMessage } from "@/agent/transport/messages/message";
import { failedReply, type ModelIdentity } from "@/agent/transport/messages/model";
import type { AssistantMessageEvent } from "@/agent/transport/stream/assistant-stream";
import type { AgentMessage } from "./messages";
import type { AgentToolResult } from "./tool";

/** One step of a run. A run is one or more turns; a turn is one reply with its tool calls. */
export type AgentEvent =
  | { readonly type: "agent_start" }
  | { readonly type: "turn_start" }
  | { readonly type: "message_start"; readonly message: AgentMessage }
  | {
      readonly type: "message_update";
      readonly assistantMessageEvent: AssistantMessageEvent;
      /** A shallow copy: its blocks still grow, and each read of an open text joins it anew. */
      readonly message: AssistantMessage;
    }
  | {
      readonly type: "message_end";
      /** The very object that the transcript holds. */
      readonly message: AgentMessage;
    }
  | (OfToolCall & { readonly type: "tool_execution_start"; readonly args: unknown })
  | (OfToolCall & {
      readonly type: "tool_execution_update";
      readonly args: unknown;
      readonly partialResult: AgentToolResult;
    })
  | (OfToolCall & {
      readonly type: "tool_execution_end";
      readonly result: AgentToolResult;
      readonly isError: boolean;
      /** Only when the tool was executed. */
      readonly durationMs?: number;
    })
  | {
      readonly type: "turn_end";
      readonly message: AssistantMessage;
      readonly toolResults: readonly ToolResultMessage[];
    }
  | { readonly type: "agent_end"; readonly messages: readonly AgentMessage[] };

interface OfToolCall {
  readonly toolCallId: string;
  readonly toolName: string;
}

/** The loop waits for it before it goes on. */
export type EmitAgentEvent = (event: AgentEvent) => void | Promise<void>;

/** The reply that this event completes, if it does. */
export function endedReply(event: AgentEvent): AssistantMessage | undefined {
  if (event.type !== "message_end" || event.message.role !== "assistant") return undefined;
  return event.message;
}

/** For a message that is not streamed. */
export async function emitWholeMessage(emit: EmitAgentEvent, message: AgentMessage): Promise<void> {
  await emit({ type: "message_start", message });
  await emit({ type: "message_end", message });
}

/** The events that close a run which threw: the failure stands in them as a reply. */
export function runFailureEvents(
  failure: unknown,
  model: ModelIdentity,
  signal: AbortSignal | undefined,
): AgentEvent[] {
  const message: AssistantMessage = {
    ...failedReply(model, failure, Date.now()),
    content: [{ type: "text", text: "" }],
    stopReason: signal?.aborted ? "aborted" : "error",
  };
  return [
    { type: "message_start", message },
    { type: "message_end", message },
    { type: "turn_end", message, toolResults: [] },
    { type: "agent_end", messages: [message] },
  ];
}
