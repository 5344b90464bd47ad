import type { Conversation } from "@/domain/conversation/conversation";
import { ConversationFileStore } from "@/storage/conversations/file-store";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";

/**
 * An answer of the assistant that the author had taken over into a document: the whole new text, and
 * the conversation that remembers it. Earlier versions wrote both down before they wrote either.
 */
export interface UnfinishedAppend {
  readonly intentPath: string;
  readonly conversationPath: string;
  readonly conversation: Conversation;
  writeDocument(): Promise<unknown>;
}

/** Finishes an append. Every step can be repeated, and the intent goes last. */
export async function replayAppend(
  files: { readonly backend: FileTreeBackend; readonly writer: AtomicFileWriter },
  { intentPath, conversationPath, conversation, writeDocument }: UnfinishedAppend,
): Promise<void> {
  const { raw } = await new ConversationFileStore(files).prepare(conversationPath, conversation);
  // Read by a store that remembers nothing, to be sure that every piece is on the device.
  await new ConversationFileStore(files).read(conversationPath, raw);
  await writeDocument();
  await files.writer.write(conversationPath, raw);
  await files.backend.delete(intentPath);
}
