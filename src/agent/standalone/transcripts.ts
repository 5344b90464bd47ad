// For wire APIs that take system messages and tools in the middle of a conversation, or none at all.
import type { Message, SystemMessage, ToolDeclaration } from "@/agent/transport/messages/message";
import {
  BLANK_LINE,
  byName,
  contentText,
  getCurrentSystemMessage,
  getCurrentTools,
  missingFrom,
  paragraphs,
  systemMessages,
  type TranscriptContext,
} from "@/agent/transport/messages/system-messages";

/** Describes a later system message to a model that can't be sent one. */
export function renderSystemMessageUpdate(message: SystemMessage): string {
  const updates = Object.entries(message.sections ?? {}).map(([name, text]) =>
    text === null
      ? `Removed system prompt section "${name}".`
      : `Updated system prompt section "${name}":${BLANK_LINE}${text}`,
  );
  return paragraphs([contentText(message.content), ...updates]);
}

export function collapseSystemMessages({ messages }: TranscriptContext): TranscriptContext {
  const current = getCurrentSystemMessage(messages);
  const conversation = messages.filter(({ role }) => role !== "system");
  return { messages: current ? [current, ...conversation] : conversation };
}

/** Every tool that was ever added, in its latest form. */
export function getDeclaredTools(messages: readonly Message[]): ToolDeclaration[] {
  return [...byName(additions(messages)).values()];
}

export function hasToolRedefinitions(messages: readonly Message[]): boolean {
  const added = additions(messages);
  return missingFrom(added, added).length > 0;
}

function hasNonAdditiveToolChanges(messages: readonly Message[]): boolean {
  if (systemMessages(messages).some(({ toolsRemoved }) => toolsRemoved?.length)) return true;
  const added = additions(messages);
  return byName(added).size < added.length;
}

/** With `anchor`, later tools stay where they were added, as long as tools were only added. */
export function resolveTranscriptTools(
  messages: readonly Message[],
  anchor: boolean,
): { readonly requestTools: readonly ToolDeclaration[]; readonly anchorsAdditions: boolean } {
  const anchorsAdditions = anchor && !hasNonAdditiveToolChanges(messages);
  const requestTools = anchorsAdditions
    ? additions(messages.slice(0, 1))
    : getCurrentTools(messages);
  return { requestTools, anchorsAdditions };
}

function additions(messages: readonly Message[]): ToolDeclaration[] {
  return systemMessages(messages).flatMap(({ toolsAdded = [] }) => toolsAdded);
}
