/*
 * Runs the ordinary conversation store on a backend that forwards three read operations and
 * rejects the rest, listings included. The store and its writer share this one object, so neither
 * has a way past it to a change.
 */
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { type ConversationFile, ConversationFileStore, EVERY_SESSION } from "./file-store";

/** Read-only access to a conversation, with all its sessions. */
export function readConversationFile(
  backend: Pick<FileTreeBackend, "exists" | "read" | "fileVersion">,
  path: string,
): Promise<ConversationFile> {
  const readonly: FileTreeBackend = {
    exists: (place) => backend.exists(place),
    read: (file) => backend.read(file),
    fileVersion: (file) => backend.fileVersion(file),
    ensureDirectory: refuse,
    list: refuse,
    listStrict: refuse,
    write: refuse,
    flush: refuse,
    move: refuse,
    delete: refuse,
  };
  const writer = new AtomicFileWriter({ backend: readonly, createOperationId: () => "reader" });
  return new ConversationFileStore({ backend: readonly, writer }).read(
    path,
    undefined,
    EVERY_SESSION,
  );
}

/**
 * Being async, it gives callers a rejected promise, as a failing backend would, instead of
 * throwing at the call.
 */
async function refuse(): Promise<never> {
  throw new Error("Conversation reader cannot mutate storage.");
}
