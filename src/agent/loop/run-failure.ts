import type { AssistantMessage } from "@/agent/transport/messages/message";
import { failedReply, type ModelIdentity } from "@/agent/transport/messages/model";
import type { AgentEvent } from "./events";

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
