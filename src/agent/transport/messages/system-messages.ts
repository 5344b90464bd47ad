// The system prompt and the tools live in the transcript, as system messages. Folding those in
// order gives the prompt and the tools that hold at any point of a conversation.
import type {
  AssistantContent,
  ConversationMessage,
  ImageContent,
  Message,
  SystemMessage,
  ToolDeclaration,
} from "./message";
import { getCurrentTools } from "./tool-declarations";

/** What a wire API is called with. */
export interface TranscriptContext {
  readonly messages: readonly Message[];
}

/** What a caller may pass: the prompt and the tools may stand beside the messages. */
export interface Context extends TranscriptContext {
  readonly systemPrompt?: string | undefined;
  readonly tools?: readonly ToolDeclaration[] | undefined;
}

export const BLANK_LINE = "\n\n";

export function normalizeContext({ systemPrompt, tools, messages }: Context): TranscriptContext {
  const initial = createInitialSystemMessage(systemPrompt, tools);
  return { messages: initial ? [initial, ...messages] : messages };
}

export function createInitialSystemMessage(
  systemPrompt?: string,
  tools: readonly ToolDeclaration[] = [],
): SystemMessage | undefined {
  if (!systemPrompt && tools.length === 0) return undefined;
  return {
    role: "system",
    content: systemPrompt ?? "",
    ...(tools.length > 0 && { toolsAdded: tools }),
    timestamp: 0,
  };
}

export function getCurrentSystemPrompt(messages: readonly Message[]): string {
  const current = getCurrentSystemMessage(messages);
  return current ? getSystemMessageText(current) : "";
}

/** All system messages as one, with their removals applied. */
export function getCurrentSystemMessage(messages: readonly Message[]): SystemMessage | undefined {
  let timestamp: number | undefined;
  const contents: string[] = [];
  const sections = new Map<string, string>();
  for (const message of messages) {
    if (message.role !== "system") continue;
    timestamp ??= message.timestamp;
    contents.push(contentText(message.content));
    for (const [name, text] of Object.entries(message.sections ?? {})) {
      if (text === null) sections.delete(name);
      else sections.set(name, text);
    }
  }
  const tools = getCurrentTools(messages);
  if (timestamp === undefined && tools.length === 0) return undefined;
  return {
    role: "system",
    content: paragraphs(contents),
    ...(sections.size > 0 && { sections: Object.fromEntries(sections) }),
    ...(tools.length > 0 && { toolsAdded: tools }),
    timestamp: timestamp ?? 0,
  };
}

export function getSystemMessageText(message: SystemMessage): string {
  return paragraphs([contentText(message.content), ...Object.values(message.sections ?? {})]);
}

export function withoutSystemMessages(messages: readonly Message[]): ConversationMessage[] {
  return messages.filter((message) => message.role !== "system");
}

/** The text blocks of a content; other blocks add nothing. */
export function contentText(
  content: string | readonly (AssistantContent | ImageContent)[],
  separator = "\n",
): string {
  if (typeof content === "string") return content;
  return content.flatMap((block) => (block.type === "text" ? [block.text] : [])).join(separator);
}

export function paragraphs(texts: readonly (string | null)[]): string {
  return texts.filter(Boolean).join(BLANK_LINE);
}
