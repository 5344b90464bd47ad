// The system prompt and the tools live in the transcript, as system messages. Folding those in
// order gives the prompt and the tools that hold at any point of a conversation.
import type {
  AssistantContent,
  ImageContent,
  Message,
  SystemMessage,
  ToolDeclaration,
} from "./message";

/** What a wire API is called with. */
export interface TranscriptContext {
  readonly messages: readonly Message[];
}

/** What a caller may pass: the prompt and the tools may stand beside the messages. */
export interface Context extends TranscriptContext {
  readonly systemPrompt?: string | undefined;
  readonly tools?: readonly ToolDeclaration[] | undefined;
}

export interface ToolStateChanges {
  readonly toolsAdded: readonly ToolDeclaration[];
  readonly toolsRemoved: readonly { readonly name: string }[];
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
  const updates = systemMessages(messages);
  const [first] = updates;
  if (!first) return undefined;
  const sections = new Map<string, string>();
  for (const [name, text] of updates.flatMap((update) => Object.entries(update.sections ?? {}))) {
    if (text === null) sections.delete(name);
    else sections.set(name, text);
  }
  const tools = getCurrentTools(updates);
  return {
    role: "system",
    content: paragraphs(updates.map(({ content }) => contentText(content))),
    ...(sections.size > 0 && { sections: Object.fromEntries(sections) }),
    ...(tools.length > 0 && { toolsAdded: tools }),
    timestamp: first.timestamp,
  };
}

/** The tools after all system messages. Within one message, removals come before additions. */
export function getCurrentTools(messages: readonly Message[]): ToolDeclaration[] {
  const tools = new Map<string, ToolDeclaration>();
  for (const { toolsRemoved = [], toolsAdded = [] } of systemMessages(messages)) {
    for (const { name } of toolsRemoved) tools.delete(name);
    for (const tool of toolsAdded) tools.set(tool.name, tool);
  }
  return [...tools.values()];
}

/** A changed tool is both removed and added. */
export function getToolStateChanges(
  previous: readonly ToolDeclaration[],
  current: readonly ToolDeclaration[],
): ToolStateChanges {
  return {
    toolsAdded: missingFrom(previous, current).map(toToolDeclaration),
    toolsRemoved: missingFrom(current, previous).map(({ name }) => ({ name })),
  };
}

export function missingFrom(known: readonly ToolDeclaration[], tools: readonly ToolDeclaration[]) {
  const knownByName = byName(known);
  return tools.filter((tool) => {
    const namesake = knownByName.get(tool.name);
    return !namesake || !declarationsEqual(namesake, tool);
  });
}

export function byName(tools: readonly ToolDeclaration[]): Map<string, ToolDeclaration> {
  return new Map(tools.map((tool) => [tool.name, tool]));
}

/** Compares JSON texts, as a provider's prompt cache does: the order of keys matters. */
function declarationsEqual(a: ToolDeclaration, b: ToolDeclaration): boolean {
  return declaredText(a) === declaredText(b);
}

/** Strips a tool definition down to plain data that shares nothing with its schema. */
export function toToolDeclaration(tool: ToolDeclaration): ToolDeclaration {
  return JSON.parse(declaredText(tool));
}

function declaredText({ name, description, parameters, constrainedSampling }: ToolDeclaration) {
  return JSON.stringify({ name, description, parameters, constrainedSampling });
}

export function getSystemMessageText(message: SystemMessage): string {
  return paragraphs([contentText(message.content), ...Object.values(message.sections ?? {})]);
}

export function systemMessages(messages: readonly Message[]): SystemMessage[] {
  return messages.filter((message) => message.role === "system");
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
