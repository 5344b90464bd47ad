import type { AssistantMessage, ToolCall } from "@/agent/transport/messages/message";
import { EventStream } from "./event-stream";

/**
 * "start" comes first unless the request failed before its response; exactly one "done" or "error"
 * comes last. Blocks may be open at the same time; after "error" they stay unended.
 */
export type AssistantMessageEvent =
  | { readonly type: "start"; readonly partial: AssistantMessage }
  | BlockEvent<"text_start" | "thinking_start" | "toolcall_start">
  | (BlockEvent<"text_delta" | "thinking_delta" | "toolcall_delta"> & { readonly delta: string })
  | (BlockEvent<"text_end" | "thinking_end"> & { readonly content: string })
  | (BlockEvent<"toolcall_end"> & { readonly toolCall: ToolCall })
  | {
      readonly type: "done";
      readonly reason: "stop" | "length" | "toolUse" | "deferred";
      readonly message: AssistantMessage;
    }
  | {
      readonly type: "error";
      readonly reason: "error" | "aborted";
      readonly error: AssistantMessage;
    };

type BlockEvent<Type> = Type extends string
  ? {
      readonly type: Type;
      readonly contentIndex: number;
      /**
       * The one live message, which later events keep changing: who keeps it copies it. To follow
       * a growing text use the deltas; each read of an open block's text joins it anew.
       */
      readonly partial: AssistantMessage;
    }
  : never;

/** Delivers one reply, and stamps on it how long it took. */
export class AssistantMessageEventStream extends EventStream<
  AssistantMessageEvent,
  AssistantMessage
> {
  private readonly createdAt = Date.now();
  private readonly startedAt = performance.now();

  constructor() {
    super(isTerminal, finalMessage);
  }

  protected override settle(message: AssistantMessage): void {
    // A message that is older than the stream was produced elsewhere, in a time unknown here.
    const isOwn = !this.done && message.timestamp >= this.createdAt;
    if (isOwn) message.durationMs ??= Math.max(0, Math.round(performance.now() - this.startedAt));
    super.settle(message);
  }
}

export function createAssistantMessageEventStream(): AssistantMessageEventStream {
  return new AssistantMessageEventStream();
}

function isTerminal(event: AssistantMessageEvent): boolean {
  return event.type === "done" || event.type === "error";
}

function finalMessage(event: AssistantMessageEvent): AssistantMessage {
  if (event.type === "done") return event.message;
  if (event.type === "error") return event.error;
  throw new Error("Unexpected event type for final result");
}
