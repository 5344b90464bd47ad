import { type AgentMessage, isFailedReply } from "@/agent/loop/messages";
import { defaultContextEntryTransform } from "@/agent/standalone/sessions/context";
import type { SessionEntry } from "@/agent/standalone/sessions/entries";
import type {
  AssistantContent,
  AssistantMessage,
  ImageContent,
  Usage,
} from "@/agent/transport/messages/message";
import { compactJson } from "./transcript";

export interface ContextTokenEstimate {
  readonly tokens: number;
  /** What the provider counted up to the last usable reply. */
  readonly usageTokens: number;
  /** The estimate for the messages after it. */
  readonly trailingTokens: number;
  readonly lastUsageIndex: number | null;
}

const CHARACTERS_PER_TOKEN = 4;
const IMAGE_CHARACTERS = 4800;

export function estimateContextTokens(messages: readonly AgentMessage[]): ContextTokenEstimate {
  // A reply that a compaction kept counted the old, full context, and would ask for the next
  // compaction at once. It stands after the summary, so only its time tells it from a new reply.
  const summary = messages.findLast(({ role }) => role === "compactionSummary");
  const reply = messages
    .filter(isUsableReply)
    .findLast(({ timestamp }) => !summary || timestamp > summary.timestamp);
  const lastUsageIndex = reply ? messages.lastIndexOf(reply) : null;
  const usageTokens = reply ? calculateContextTokens(reply.usage) : 0;
  const trailingTokens = sum(messages.slice((lastUsageIndex ?? -1) + 1).map(estimateTokens));
  return { tokens: usageTokens + trailingTokens, usageTokens, trailingTokens, lastUsageIndex };
}

/** Looks no further back than the last compaction. */
export function getLastAssistantUsage(entries: readonly SessionEntry[]): Usage | undefined {
  return defaultContextEntryTransform(entries)
    .flatMap((entry) => (entry.type === "message" ? [entry.message] : []))
    .findLast(isUsableReply)?.usage;
}

function isUsableReply(message: AgentMessage): message is AssistantMessage {
  if (message.role !== "assistant" || isFailedReply(message) || !message.usage) return false;
  return calculateContextTokens(message.usage) > 0;
}

export function calculateContextTokens(usage: Usage): number {
  return usage.totalTokens || usage.input + usage.output + usage.cacheRead + usage.cacheWrite;
}

export function estimateTokens(message: AgentMessage): number {
  return Math.ceil(charactersOf(message) / CHARACTERS_PER_TOKEN);
}

function charactersOf(message: AgentMessage): number {
  switch (message.role) {
    case "user":
    case "custom":
    case "toolResult":
    case "assistant": {
      const { content } = message;
      return typeof content === "string" ? content.length : sum(content.map(blockCharacters));
    }
    case "bashExecution":
      return message.command.length + message.output.length;
    case "branchSummary":
    case "compactionSummary":
      return message.summary.length;
    default:
      return 0;
  }
}

function blockCharacters(block: AssistantContent | ImageContent): number {
  switch (block.type) {
    case "text":
      return block.text.length;
    case "thinking":
      return block.thinking.length;
    case "toolCall":
      return block.name.length + compactJson(block.arguments).length;
    case "image":
      return IMAGE_CHARACTERS;
    default:
      return 0;
  }
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
