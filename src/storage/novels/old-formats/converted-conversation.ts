import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { WholeConversation } from "@/domain/conversation/conversation";
import { migrateStoredConversation } from "@/domain/conversation/migration";
import { safeParse } from "@/domain/core/schema";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import { conversationFileManifestSchema } from "@/storage/conversations/files";
import { markedJson } from "./marked-json";

/**
 * Lets each reply of a novel's chat name the document that it was written for by its new id. Nothing
 * for a chat that stays as it is.
 */
export function convertedConversation(
  text: string,
  projectId: string,
  movedFiles: ReadonlyMap<string, LongWorkspaceFileReference>,
): WholeConversation | undefined {
  const conversation = oldConversation(text);
  if (!conversation) return undefined;
  const converted = (message: ChatMessage): ChatMessage => {
    const target = message.generationTarget;
    if (target?.projectId !== projectId || target.workspaceType !== "long") return message;
    const file = movedFiles.get(target.documentId);
    return file ? { ...message, generationTarget: { ...target, documentId: file.id } } : message;
  };
  return {
    ...conversation,
    messages: conversation.messages.map(converted),
    history: conversation.history.map((session) => ({
      ...session,
      messages: session.messages.map(converted),
    })),
  };
}

function oldConversation(text: string): WholeConversation | undefined {
  try {
    const stored = markedJson(text);
    const isManifest = safeParse(conversationFileManifestSchema, stored).success; // already current
    return isManifest ? undefined : migrateStoredConversation(stored);
  } catch {
    return undefined; // a damaged chat is set aside when it is opened, and locks nobody out of the novel
  }
}
