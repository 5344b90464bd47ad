/*
 * Sets up the storage of long novels and the seed to create one from. The seed takes its files
 * from the index, so the index decides which documents exist, and each text is simply the
 * document's id, which makes a misplaced or overwritten file easy to spot. Selections of opened
 * documents are derived from the same references.
 */
import { createEmptyConversation } from "@/domain/conversation/conversation";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";
import type { Platform } from "@/platform/platform";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { LongProjectTransactions } from "@/storage/files/transactions/long-project-transactions";
import { LongProjectRepository, type LongProjectSeed } from "@/storage/novels/repository";
import { WRITTEN_AT } from "../works/small-novel";
import { storageOn } from "./files";

/** The novel storage of a device, with a clock that stands still by default. */
export function novelsOn(device: Platform, now = () => WRITTEN_AT) {
  const storage = storageOn(device);
  const transactions = new LongProjectTransactions(storage);
  // Backups take their time from the device's clock, not from the now given above.
  const corruptBackup = new CorruptFileBackup({ backend: storage.backend, clock: device.clock });
  const novels = new LongProjectRepository({ ...storage, transactions, corruptBackup, now });
  return { ...storage, transactions, novels };
}

/** A novel whose documents each hold their own id. */
export function novelSeed(
  manifest: LongProjectManifest,
  index: LongWorkspaceIndex,
): LongProjectSeed {
  // The index needs a chapter, since the first one's card id names the initial document:
  // "chapter_1" gives "file_chapter_1:body".
  const files = collectLongWorkspaceFileReferences(index);
  return {
    manifest,
    index,
    conversation: createEmptyConversation(WRITTEN_AT),
    initialDocument: openedDocument(index, `file_${index.chapters[0]?.chapterCardId}:body`),
    files: new Map(files.map(({ id, path }) => [path, id])),
  };
}

/** What a tap on a document in the drawer selects. */
export function openedDocument(
  index: LongWorkspaceIndex,
  documentId: string,
): WorkspaceDocumentSelection {
  // Documents without a file of their own get a view path with the prefix removed:
  // "file_view:outline" becomes "long/.views/outline.md".
  const file = collectLongWorkspaceFileReferences(index).find(({ id }) => id === documentId);
  return {
    projectId: index.bookId,
    workspaceType: "long",
    documentId,
    documentPath: file?.path ?? `long/.views/${documentId.replace("file_view:", "")}.md`,
    title: documentId,
  };
}
