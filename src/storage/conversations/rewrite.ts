import { type Conversation, conversationSchema } from "@/domain/conversation/conversation";
import { ConversationRewriteRecoveryError } from "@/domain/conversation/rewrite";
import { parse } from "@/domain/core/schema";
import { type ConversationFileStore, WITHOUT_COLLECTION } from "./file-store";

/**
 * Writes a conversation that drops messages of the previous one. A failed write may have landed, so
 * it then finds out which of the two is on disk.
 */
export async function commitConversationRewrite(
  files: ConversationFileStore,
  path: string,
  next: Conversation,
  previous: Conversation,
): Promise<Conversation> {
  try {
    return await files.write(path, next, WITHOUT_COLLECTION);
  } catch (failure) {
    const stored = await files.read(path).catch(() => undefined);
    if (stored !== undefined) {
      const text = canonicalText(stored.conversation);
      if (text === canonicalText(next)) return stored.conversation;
      if (text === canonicalText(previous)) throw failure;
    }
    throw new ConversationRewriteRecoveryError(failure);
  }
}

function canonicalText(conversation: Conversation): string {
  return JSON.stringify(parse(conversationSchema, conversation));
}
