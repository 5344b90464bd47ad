import type {
  AssistantMessage,
  ImageContent,
  Message,
  ToolCall,
  UserMessage,
} from "@/agent/transport/messages/message";
import type { HostMessage } from "./host-messages";

/** A message of an agent's transcript. `convertToLlm` decides what a model sees of it. */
export type AgentMessage = Message | HostMessage;

const MODEL_ROLES: ReadonlySet<string> = new Set(["system", "user", "assistant", "toolResult"]);

export function isModelMessage(message: AgentMessage): message is Message {
  return MODEL_ROLES.has(message.role);
}

export function defaultConvertToLlm(messages: readonly AgentMessage[]): Message[] {
  return messages.filter(isModelMessage);
}

export function isFailedReply({ stopReason }: AssistantMessage): boolean {
  return stopReason === "error" || stopReason === "aborted";
}

/** The size of the context after this reply, as its provider counted it. */
export function assistantContextTokens(message: AssistantMessage): number | undefined {
  if (isFailedReply(message)) return undefined;
  const { totalTokens, input, output, cacheRead, cacheWrite } = message.usage;
  const total = totalTokens > 0 ? totalTokens : input + output + cacheRead + cacheWrite;
  return Number.isSafeInteger(total) && total > 0 ? total : undefined;
}

export function toolCallsOf(message: AgentMessage): ToolCall[] {
  if (message.role !== "assistant") return [];
  return message.content.filter((block) => block.type === "toolCall");
}

export function userTextMessage(text: string, images: readonly ImageContent[] = []): UserMessage {
  // Some servers take no list of parts.
  const content = images.length > 0 ? [{ type: "text", text } as const, ...images] : text;
  return { role: "user", content, timestamp: Date.now() };
}
