import type { Conversation } from "@/domain/conversation/conversation";
import { ConversationFileStore, EVERY_SESSION } from "@/storage/conversations/file-store";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";

/**
 * A reply that the author appended to a document: the whole new text, and the conversation that
 * records the append. Earlier versions stored both in an intent file before writing either.
 */
export interface UnfinishedAppend {
  readonly intentPath: string;
  readonly conversationPath: string;
  readonly conversation: Conversation;
  writeDocument(): Promise<unknown>;
}

/** Replays an append. Every step is idempotent, and the intent is deleted last. */
export async function replayAppend(
  files: { readonly backend: FileTreeBackend; readonly writer: AtomicFileWriter },
  { intentPath, conversationPath, conversation, writeDocument }: UnfinishedAppend,
): Promise<void> {
  const { raw } = await new ConversationFileStore(files).prepare(conversationPath, conversation);
  // A new store has empty caches, so this verifies that every blob is on disk.
  await new ConversationFileStore(files).read(conversationPath, raw, EVERY_SESSION);
  await writeDocument();
  await files.writer.write(conversationPath, raw);
  await files.backend.delete(intentPath);
}
