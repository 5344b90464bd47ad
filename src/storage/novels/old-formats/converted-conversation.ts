import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { Conversation } from "@/domain/conversation/conversation";
import { conversationFileManifestSchema } from "@/domain/conversation/conversation-files";
import { migrateStoredConversation } from "@/domain/conversation/conversation-migration";
import { safeParse } from "@/domain/core/schema";
import type { LongWorkspaceFileReference } from "@/domain/novels/long-files";

/**
 * Lets each reply of a novel's chat name the document that it was written for by its new id. Nothing
 * for a chat that is stored in pieces: it is of today's form already.
 */
export function convertedConversation(
  stored: unknown,
  projectId: string,
  movedFiles: ReadonlyMap<string, LongWorkspaceFileReference>,
): Conversation | undefined {
  if (safeParse(conversationFileManifestSchema, stored).success) return undefined;
  const conversation = migrateStoredConversation(stored);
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
