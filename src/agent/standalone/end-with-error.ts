import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { AssistantMessageEventStream } from "@/agent/transport/stream/assistant-stream";

/** Ends a stream with a reply that stands for a failure. */
export function endWithError(stream: AssistantMessageEventStream, error: AssistantMessage): void {
  const reason = error.stopReason === "aborted" ? "aborted" : "error";
  stream.push({ type: "error", reason, error });
  stream.end(error);
}
