import { onAbort } from "@/agent/transport/http/abort";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { AssistantMessageEventStream } from "@/agent/transport/stream/assistant-stream";
import type { Clock } from "@/platform/platform";
import { type StreamTiming, type SummaryWatchdog, withSummaryWatchdog } from "./summary-watchdog";

/** The final message of one model turn, successful or not, unless a stop or deadline comes first. */
export function streamSummary(
  start: (signal: AbortSignal) => AssistantMessageEventStream,
  signal: AbortSignal,
  timing: StreamTiming,
  clock: Clock,
): Promise<AssistantMessage> {
  async function finalMessage(watchdog: SummaryWatchdog): Promise<AssistantMessage> {
    const stream = start(watchdog.signal);
    onAbort(watchdog.signal, () => stream.end());
    for await (const event of stream) {
      watchdog.recordEvent();
      if (event.type === "done") return event.message;
      if (event.type === "error") return event.error;
    }
    return stream.result();
  }
  return withSummaryWatchdog(signal, clock, finalMessage, timing);
}
