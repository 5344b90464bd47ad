import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";

export interface AgentRecordOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly queue: ProjectOperationQueue;
  readonly locks: AgentTransactionLocks;
}

/** The names of a folder's JSON files, without their ending. A failed listing is not an empty one. */
export async function listRecordNames(backend: FileTreeBackend, folder: string): Promise<string[]> {
  return (await backend.listStrict(folder))
    .map((entry) => assertFileTreeEntry(entry, folder))
    .filter(({ kind, name }) => kind === "file" && name.endsWith(".json"))
    .map(({ name }) => name.slice(0, -".json".length));
}

/** For parsed records, whose fields stand in their schema's order. */
export function isSameRecord<T>(one: T, other: T): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}
