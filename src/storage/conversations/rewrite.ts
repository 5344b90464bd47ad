import type { Conversation } from "@/domain/conversation/conversation";
import { ConversationRewriteRecoveryError } from "@/domain/conversation/rewrite";
import type { ConversationFile, ConversationFileStore } from "./file-store";

/**
 * Writes a conversation that drops messages of the previous one, whose file held `previous`. A failed
 * write may have landed, so it then finds out which of the two is on disk.
 */
export async function commitConversationRewrite(
  files: ConversationFileStore,
  path: string,
  next: Conversation,
  previous: string,
): Promise<Conversation> {
  let prepared: ConversationFile | undefined;
  try {
    prepared = await files.prepare(path, next);
    await files.commit(path, prepared);
    return prepared.conversation;
  } catch (failure) {
    const stored = await files.read(path).catch(() => undefined);
    if (prepared !== undefined && stored?.raw === prepared.raw) return prepared.conversation;
    throw stored?.raw === previous ? failure : new ConversationRewriteRecoveryError(failure);
  }
}
