import type {
  AssistantContent,
  AssistantMessage,
  ImageContent,
  Message,
} from "@/agent/transport/messages/message";
import { zeroUsage } from "@/agent/transport/messages/model";
import {
  getSystemMessageText,
  type TranscriptContext,
} from "@/agent/transport/messages/system-messages";
import type { StreamOptions } from "@/agent/transport/stream/model-api";

export const CHARACTERS_PER_TOKEN = 4;

/** The last prompt of each session: it plays a provider's prompt cache. */
export type PromptCache = Map<string, string>;

export function withUsageEstimate(
  message: AssistantMessage,
  context: TranscriptContext,
  { sessionId, cacheRetention }: StreamOptions,
  cache: PromptCache,
): AssistantMessage {
  const prompt = context.messages.map((entry) => `${entry.role}:${bodyOf(entry)}`).join("\n\n");
  const output = tokensOf(bodyOf(message).length);
  let cacheRead = 0;
  let cacheWrite = 0;
  if (sessionId && cacheRetention !== "none") {
    const cached = commonPrefixLength(cache.get(sessionId) ?? "", prompt);
    cacheRead = tokensOf(cached);
    cacheWrite = tokensOf(prompt.length - cached);
    cache.set(sessionId, prompt);
  }
  const input = tokensOf(prompt.length) - cacheRead;
  const totalTokens = input + output + cacheRead + cacheWrite;
  const usage = { ...zeroUsage(), input, output, cacheRead, cacheWrite, totalTokens };
  return { ...message, usage };
}

export function tokensOf(characters: number): number {
  return Math.ceil(characters / CHARACTERS_PER_TOKEN);
}

function bodyOf(message: Message): string {
  if (message.role === "system") {
    const removed = (message.toolsRemoved ?? []).map((tool) => `tool-:${JSON.stringify(tool)}`);
    const added = (message.toolsAdded ?? []).map((tool) => `tool+:${JSON.stringify(tool)}`);
    return [getSystemMessageText(message), ...removed, ...added].filter(Boolean).join("\n");
  }
  if (typeof message.content === "string") return message.content;
  const blocks = message.content.map(blockText);
  return (message.role === "toolResult" ? [message.toolName, ...blocks] : blocks).join("\n");
}

function blockText(block: AssistantContent | ImageContent): string {
  switch (block.type) {
    case "text":
      return block.text;
    case "thinking":
      return block.thinking;
    case "image":
      return `[image:${block.mimeType}:${block.data.length}]`;
    case "toolCall":
      return `${block.name}:${JSON.stringify(block.arguments)}`;
  }
}

function commonPrefixLength(a: string, b: string): number {
  let length = 0;
  while (length < a.length && a[length] === b[length]) length += 1;
  return length;
}
