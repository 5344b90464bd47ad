/*
 * Translates the conversation into the contents of a Google request. Messages become lists of
 * parts, and alternating joins neighbours of the same side into one turn, so several tool results
 * in a row form a single user turn. Messages that yield no parts drop out.
 */
import type { JsonRecord } from "@/agent/transport/http/json-values";
import type { RequestContext } from "@/agent/transport/http/provider-adapter";
import type { AssistantContent, ConversationMessage } from "@/agent/transport/messages/message";
import { alternating, messageText } from "./conversion";

export function googleContents({ messages }: RequestContext): JsonRecord[] {
  return alternating(messages, partsOf).map(({ byModel, parts }) => ({
    role: byModel ? "model" : "user",
    parts,
  }));
}

function partsOf(message: ConversationMessage): JsonRecord[] {
  if (message.role === "assistant") {
    return message.content.flatMap((block) => replayedParts(block, message.api));
  }
  if (message.role === "toolResult") {
    // The error mark is added for failed tools alone; a successful result has no such key.
    const response = { output: messageText(message), ...(message.isError && { error: true }) };
    return [{ functionResponse: { id: message.toolCallId, name: message.toolName, response } }];
  }
  if (typeof message.content === "string") return textParts(message.content);
  return message.content.flatMap((block) =>
    block.type === "text"
      ? textParts(block.text)
      : { inlineData: { mimeType: block.mimeType, data: block.data } },
  );
}

function replayedParts(block: AssistantContent, api: string): JsonRecord[] {
  // Signatures of texts and thoughts go back just to the API that issued them, so a conversation
  // can move here from another one.
  const isOwn = api === "google-generative-ai";
  if (block.type === "toolCall") {
    const functionCall = { id: block.id, name: block.name, args: block.arguments };
    return [signed({ functionCall }, block.thoughtSignature)];
  }
  if (block.type === "text") return textParts(block.text, isOwn ? block.textSignature : "");
  // A thought from another API, or one without a signature, is left out entirely and not sent as
  // ordinary text.
  if (!isOwn || !block.thinkingSignature) return [];
  return [signed({ text: block.thinking, thought: true }, block.thinkingSignature)];
}

/** The API refuses an empty part, unless it carries a signature. */
function textParts(text: string, thoughtSignature?: string): JsonRecord[] {
  return text || thoughtSignature ? [signed({ text }, thoughtSignature)] : [];
}

/**
 * Returns a copy when there is a signature, and leaves out the key when it is missing or empty.
 */
function signed(part: JsonRecord, thoughtSignature: string | undefined): JsonRecord {
  return thoughtSignature ? { ...part, thoughtSignature } : part;
}
