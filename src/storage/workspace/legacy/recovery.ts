import type { Conversation } from "@/domain/conversation/conversation";
import { migrateStoredConversation } from "@/domain/conversation/migration";
import { ConversationBlobStore } from "@/storage/conversations/blob-store";
import { ConversationFileStore, EVERY_SESSION } from "@/storage/conversations/file-store";
import { conversationMigrationArchiveSchema, manifestIn } from "@/storage/conversations/files";
import {
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MIGRATION_FILE,
} from "@/storage/conversations/layout";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { readValidatedJson } from "@/storage/files/validated-json";
import { DryRunBackend } from "./dry-run-backend";
import { APPEND_INTENT_FILE_NAME, CONVERSATION_FILE_NAME } from "./root-files";

interface Storage {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
}

/**
 * Rebuilds missing blobs of the root conversation from its migration archive. Blobs are addressed by
 * content, so this works as long as the conversation has not changed since the migration.
 * True when the conversation can be read again; a failure of any kind is false.
 */
export async function restoreMissingRootConversationBlobs(
  storage: Storage,
  manifestText: string,
): Promise<boolean> {
  return restore(storage, manifestText).catch(() => false);
}

async function restore(storage: Storage, manifestText: string): Promise<boolean> {
  const { backend } = storage;
  if (await backend.exists(APPEND_INTENT_FILE_NAME)) return false;
  const index = manifestIn(manifestText)?.index;
  const plan = await planFromArchive(storage);
  if (index === undefined || plan.indexHash !== index.hash) return false;
  if (!(await canRestore(backend, plan.blobs))) return false;
  if ((await backend.read(CONVERSATION_FILE_NAME)) !== manifestText) return false;

  await new ConversationFileStore(storage).prepare(CONVERSATION_FILE_NAME, plan.conversation);
  if ((await backend.read(CONVERSATION_FILE_NAME)) !== manifestText) return false;
  // A new store has empty caches, so it reads every blob.
  const files = new ConversationFileStore(storage);
  await files.read(CONVERSATION_FILE_NAME, manifestText, EVERY_SESSION);
  return true;
}

/** Computes the blobs of the archived conversation without writing to disk. */
async function planFromArchive({ backend, writer }: Storage): Promise<{
  readonly conversation: Conversation;
  readonly indexHash: string | undefined;
  readonly blobs: ReadonlyMap<string, string>;
}> {
  const { source } = await readValidatedJson(
    backend,
    CONVERSATION_MIGRATION_FILE,
    conversationMigrationArchiveSchema,
  );
  const directory = CONVERSATION_DATA_DIRECTORY;
  const text = await new ConversationBlobStore({ backend, writer, directory }).read(source);
  const conversation = migrateStoredConversation(JSON.parse(text));

  const planned = new DryRunBackend();
  const planner = new AtomicFileWriter({ backend: planned, createOperationId: () => "plan" });
  const files = new ConversationFileStore({ backend: planned, writer: planner });
  const { raw } = await files.prepare(CONVERSATION_FILE_NAME, conversation);
  const blobs = new Map([...planned.texts].filter(([path]) => path.startsWith(`${directory}/`)));
  return { conversation, indexHash: manifestIn(raw)?.index.hash, blobs };
}

/** True when at least one blob is missing and none differs. */
async function canRestore(
  backend: FileTreeBackend,
  blobs: ReadonlyMap<string, string>,
): Promise<boolean> {
  let isMissing = false;
  for (const [path, text] of blobs) {
    if (!(await backend.exists(path))) isMissing = true;
    else if ((await backend.read(path)) !== text) return false;
  }
  return isMissing;
}
