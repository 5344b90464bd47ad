import { type AgentEvent, endedReply } from "@/agent/loop/events";
import { isFailedReply } from "@/agent/loop/messages";
import type { AssistantMessageEvent } from "@/agent/transport/stream/assistant-stream";

/** Passes a model's visible thinking on, and one fixed line for a reply that hid all of it. */
export class KilnThinkingSummary {
  private thinkingSeen = false;
  private summarySent = false;

  map(event: AgentEvent): string | undefined {
    if (event.type === "message_update") return this.visibleThinking(event.assistantMessageEvent);
    if (event.type === "message_start" && event.message.role === "assistant") {
      this.thinkingSeen = false;
      this.summarySent = false;
    }
    const reply = endedReply(event);
    if (!reply || isFailedReply(reply) || !this.thinkingSeen || this.summarySent) return undefined;
    this.summarySent = true;
    return "模型未返回可展示的思考摘要。";
  }

  private visibleThinking(event: AssistantMessageEvent): string | undefined {
    if (event.type === "thinking_start") this.thinkingSeen = true;
    if (event.type !== "thinking_delta" || event.delta === "") return undefined;
    const block = event.partial.content[event.contentIndex];
    if (block?.type !== "thinking" || block.redacted) return undefined;
    this.summarySent = true;
    return event.delta;
  }
}
