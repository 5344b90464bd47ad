// Builds the canned replies of the scripted provider.
import type {
  AssistantContent,
  AssistantMessage,
  TextContent,
  ThinkingContent,
  ToolCall,
} from "@/agent/transport/messages/message";
import { pendingReply } from "@/agent/transport/messages/model";

export const FAUX_MODEL = { id: "faux-1", name: "Faux Model", api: "faux", provider: "faux" };

type ReplyOptions = Partial<
  Pick<AssistantMessage, "stopReason" | "deferred" | "errorMessage" | "responseId" | "timestamp">
>;

/** Stops with "stop" unless told otherwise, also when it holds a tool call. */
export function fauxAssistantMessage(
  content: string | AssistantContent | readonly AssistantContent[],
  options: ReplyOptions = {},
): AssistantMessage {
  const blocks = typeof content === "string" ? [fauxText(content)] : [content].flat();
  return {
    ...pendingReply(FAUX_MODEL, Date.now()),
    content: blocks,
    stopReason: "stop",
    ...options,
  };
}

export function fauxText(text: string): TextContent {
  return { type: "text", text };
}

export function fauxThinking(thinking: string): ThinkingContent {
  return { type: "thinking", thinking };
}

export function fauxToolCall(
  name: string,
  toolArguments: ToolCall["arguments"],
  options: { readonly id?: string } = {},
): ToolCall {
  return { type: "toolCall", id: options.id ?? uniqueId("tool"), name, arguments: toolArguments };
}

export function uniqueId(prefix: string): string {
  return `${prefix}:${Date.now()}:${Math.random().toString(36).slice(2)}`;
}
